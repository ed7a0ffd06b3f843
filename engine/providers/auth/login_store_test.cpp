/*
 * Saves logins into a temporary state folder, then checks the exact text of the files and what
 * reading them back gives. The fixture points ZELK_HOME at that folder, and its helpers go through
 * LoginStore::lock, write() and read_login. The first test covers the file format of each account,
 * the second changes files without the store's knowledge and expects a named error for each
 * change.
 */
#include "engine/providers/auth/login_store.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/text/base64.h"
#include "tests/temp_folder.h"

namespace zelk::providers {
namespace {

class StoredLogins : public testing::Test {
protected:
    // Fills fields of all accounts at once, so the files show which of them each account keeps.
    // The quote in the access token makes the writer escape it.
    static Login login(const std::string& id) {
        Login login;
        login.account_id = id;
        login.access_token = Secret("a\"1");
        login.refresh_token = Secret("r1");
        login.expires_at_ms = 1'700'000'000'000;
        login.issuer = "http://127.0.0.1:9";
        login.client_id = "c";
        login.scope = "openid";
        login.token_type = "Bearer";
        login.email = "alex@example.com";
        login.refresh_expires_at_s = 1'800'000'000;
        login.dpop_key = Secret(kKey);
        login.scopes = {"openid", "email"};
        return login;
    }
    // The store is local, so each call takes the lock anew. ASSERT_TRUE needs a void function, and
    // a failure leaves only this helper, not the test that called it.
    static void write(Account account, const Login& login) {
        auto store = LoginStore::lock(account, LoginStore::Open::create);
        ASSERT_TRUE(store && *store);
        auto written = (*store)->write(login);
        ASSERT_TRUE(written) << written.error().name;
    }
    // Folds the three outcomes into one text: the error's name, "none", or the login's id and team
    // slug.
    static std::string read(Account account) {
        auto found = read_login(account);
        if (!found) return std::string(found.error().name);
        return *found ? (*found)->account_id + (*found)->team_slug : "none";
    }

    // 32 bytes, which base64url without padding turns into 43 characters: 42 hold 252 bits, and
    // one more holds the last 4.
    static inline const std::string kKey = base64url(std::string(31, '\0') + '\1');
    test::TempFolder folder;
    // Must stay below `folder`: members are initialized in the order of their declaration, and
    // this one needs the path.
    test::TempEnvironment home{"ZELK_HOME", (folder / "home").c_str()};
};

TEST_F(StoredLogins, AreWrittenAsOtherVersionsReadThem) {
    // The id is empty because this account's file has no place for one; the slug is what read()
    // shows instead.
    Login brantel = login("");
    brantel.team_slug = "one";
    write(Account::brantel, brantel);
    EXPECT_EQ(folder.read("home/auth.json"),
              R"({"version":1,"issuer":"http://127.0.0.1:9","client_id":"c","access_token":"a\"1",)"
              R"("refresh_token":"r1","expires_at_ms":1700000000000,"scope":"openid","token_type":"Bearer",)"
              R"("team_slug":"one"})"
              "\n");
    EXPECT_EQ(read(Account::brantel), "one");
    for (auto [account, file] : {std::pair(Account::codex, "chatgpt"), std::pair(Account::grok, "grok")}) {
        write(account, login("id"));
        EXPECT_EQ(folder.read("home/" + std::string(file) + "-auth.json"),
                  R"({"version":1,"access_token":"a\"1","refresh_token":"r1","expires_at_ms":1700000000000,)"
                  R"("account_id":"id"})"
                  "\n");
        EXPECT_EQ(read(account), "id");
    }
    // One account's entry. Its times are in seconds, so 1'700'000'000'000 ms is expected as
    // 1700000000.
    auto google = [&](const std::string& id) {
        return "\"" + id + R"(":{"subject":")" + id +
               R"(","email":"alex@example.com","client_id":"c","refresh_token":"r1",)"
               R"("refresh_token_expires_at_s":1800000000,"access_token":"a\"1",)"
               R"("access_token_expires_at_s":1700000000,"dpop_private_key":")" +
               kKey + R"(","granted_scopes":["openid","email"]})";
    };
    write(Account::google, login("1"));
    write(Account::google, login("2"));
    EXPECT_EQ(folder.read("home/google-auth.json"),
              R"({"schema_version":1,"active_account_sub":"2","accounts":{)" + google("1") + "," +
                  google("2") + "}}\n");
    // Signing out of one leaves the other.
    auto store = LoginStore::lock(Account::google, LoginStore::Open::existing);
    // The second write made "2" active, so "2" is what goes, and "1" becomes the active one.
    ASSERT_TRUE((*store)->remove());
    EXPECT_EQ(folder.read("home/google-auth.json"),
              R"({"schema_version":1,"active_account_sub":"1","accounts":{)" + google("1") + "}}\n");
}

TEST_F(StoredLogins, AreRefusedWhenTheyMayNotBeTheUsersOwn) {
    EXPECT_EQ(read(Account::codex), "none");
    write(Account::codex, login("id"));
    const std::string file = folder / "home/chatgpt-auth.json", good = folder.read("home/chatgpt-auth.json");
    ASSERT_EQ(::chmod(file.c_str(), 0640), 0);
    EXPECT_EQ(read(Account::codex), "InsecureAuthFile");
    EXPECT_EQ(check_login_can_be_saved(Account::codex).error(), "CredentialStorageUnavailable");
    ASSERT_EQ(::chmod(file.c_str(), 0600), 0);
    // The mode is private again, so only the second hard link can cause the refusal.
    ASSERT_EQ(::link(file.c_str(), (folder / "copy").c_str()), 0);
    EXPECT_EQ(read(Account::codex), "InsecureAuthFile");
    ASSERT_EQ(::unlink(file.c_str()), 0);
    // With its first name gone, the copy is a private file with a single link. What is refused now
    // is the symbolic link itself.
    ASSERT_EQ(::symlink((folder / "copy").c_str(), file.c_str()), 0);
    EXPECT_EQ(read(Account::codex), "InsecureAuthFile");
    // Otherwise the writes below could go through the link into the copy.
    ASSERT_EQ(::unlink(file.c_str()), 0);

    std::string later = good, spaced = good;
    later.replace(later.find(":1,"), 3, ":2,");
    spaced.replace(spaced.find("\"id\""), 4, "\"i d\"");
    // In turn: JSON cut off in the middle, version 2 instead of 1, an account id with a space in
    // it, and an empty file.
    for (const std::string& damaged : {good.substr(0, 60), later, spaced, std::string()}) {
        folder.write("home/chatgpt-auth.json", damaged);
        EXPECT_EQ(read(Account::codex), "InvalidChatGptAuthSession") << damaged;
    }
    // One byte more than the 65536 that probe.cpp allows too; Google's limit below is 262144, and
    // passing it has an error of its own.
    folder.write("home/chatgpt-auth.json", std::string(65'537, ' '));
    EXPECT_EQ(read(Account::codex), "CredentialStorageUnavailable");
    folder.write("home/google-auth.json", std::string(262'145, ' '));
    EXPECT_EQ(read(Account::google), "GoogleSessionTooLarge");
    write(Account::google, login("new"));  // a sign-in repairs it
    EXPECT_EQ(read(Account::google), "new");
}

}  // namespace
}  // namespace zelk::providers
