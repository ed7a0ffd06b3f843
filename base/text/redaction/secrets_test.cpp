#include "base/text/redaction/secrets.h"

#include <gtest/gtest.h>

namespace zelk {
namespace {

TEST(Secrets, AreMaskedWhereverTheyStand) {
    struct Case {
        std::string_view text, shown;
    };
    for (const Case& c : {
             Case{"curl -H 'Authorization: Bearer abcdefgh12345' x", "curl -H 'Authorization: [redacted]' x"},
             Case{"got Bearer abcdefgh12345, then", "got Bearer [redacted], then"},
             Case{"key sk-abcdefgh-12345678.", "key [redacted]."},
             Case{"ghp_0123456789abcdef ghp_0123456789abcdef", "[redacted] [redacted]"},
             Case{"AKIAIOSFODNN7EXAMPLE", "[redacted]"},
             Case{"it is eyJhbGciOiJIUzI1NiJ9.eyJzdWIiOiIxIn0.dBjftJeZ4CVP-mB92K27 now",
                  "it is [redacted] now"},
             Case{"a\n-----BEGIN EC PRIVATE KEY-----\nMHcCAQ\n-----END EC PRIVATE KEY-----\nb",
                  "a\n[redacted]\nb"},
             Case{"-----BEGIN PRIVATE KEY-----\nMHcC", "[redacted]"},
             Case{"KEY_SECRET=\"-----BEGIN PRIVATE KEY-----\nMHcC\n-----END PRIVATE KEY-----\"\nb",
                  "KEY_SECRET=\"[redacted]\"\nb"},
             Case{"secret = `hunter2`;", "secret = `[redacted]`;"},
             Case{"-----BEGIN PUBLIC KEY-----\nMHcC", "-----BEGIN PUBLIC KEY-----\nMHcC"},
             Case{"eyJhbGci.json eyJ.eyJ", "eyJhbGci.json eyJ.eyJ"},
             Case{R"({"out":"a\nsk-abcdefgh12345678"})", R"({"out":"a\n[redacted]"})"},
             Case{R"({"password":"a b","x":1})", R"({"password":"[redacted]","x":1})"},
             Case{R"({\"out\":\"{\\\"password\\\":\\\"hunter2\\\"}\"})",
                  R"({\"out\":\"{\\\"password\\\":\\\"[redacted]\\\"}\"})"},
             // What stands in JSON is hidden as far as it is outside, and the JSON stays whole.
             Case{R"({"o":"{\"password\":\"{\\\"a\\\":1}\",\"x\":1}"})",
                  R"({"o":"{\"password\":\"[redacted]\",\"x\":1}"})"},
             Case{R"({"o":"DB_PASSWORD=ab'c,d\nexport API_KEY=ab}c\"d","x":1})",
                  R"({"o":"DB_PASSWORD=[redacted]\nexport API_KEY=[redacted]","x":1})"},
             Case{R"({\"o\":\"a\\nsecret: ab}c,d\\npassword = \\\"e\\\"\"})",
                  R"({\"o\":\"a\\nsecret: [redacted]\\npassword = \\\"e\\\"\"})"},
             Case{"export API_KEY='a b' && x", "export API_KEY='[redacted]' && x"},
             Case{"postgres://me:word@host/db", "postgres://[redacted]@host/db"},
             Case{"Cookie: a=b; c=d\nHost: x", "Cookie: [redacted]\nHost: x"},
             Case{R"({"Authorization": "Basic dTpw","X-Api-Key":"a b"})",
                  R"({"Authorization": "[redacted]","X-Api-Key":"[redacted]"})"},
             Case{R"({\"cookie\":\"a=b\"})", R"({\"cookie\":\"[redacted]\"})"},
             Case{"curl -H 'x-api-key: hunter2' x", "curl -H 'x-api-key: [redacted]' x"},
             Case{"GET https://h/v1?key=Zq8hT3vLw9&a=b", "GET https://h/v1?key=[redacted]&a=b"},
             Case{"curl -u 'me:hunter2' x", "curl -u 'me:[redacted]' x"},
             Case{"mysql -u root -phunter2 db", "mysql -u root -p[redacted] db"},
             Case{"mysql -e 'a || b' -phunter2", "mysql -e 'a || b' -p[redacted]"},
             Case{"mysql -h $(a | b) -phunter2", "mysql -h $(a | b) -p[redacted]"},
             Case{"cd mysql; sshpass -p hunter2 ssh h", "cd mysql; sshpass -p [redacted] ssh h"},
             Case{"curl \\\n -u me:hunter2", "curl \\\n -u me:[redacted]"},
             Case{"tool --api-key \"a b\" --password hunter2",
                  "tool --api-key \"[redacted]\" --password [redacted]"},
             Case{"token: Zq8hT3vLw9", "token: [redacted]"},
             Case{"the token: Zq8hT3vLw9", "the token: [redacted]"},
             Case{"TOKEN=${TOKEN:-hunter2}", "TOKEN=[redacted]}"},
             Case{"if (password == 'hunter2')", "if (password == '[redacted]')"},
             Case{"machine h login me password hunter2", "machine h login me password [redacted]"},
             Case{"AWS Secret Access Key [None]: hunter2", "AWS Secret Access Key [None]: [redacted]"},
             Case{"accessKey = a/b; AccountKey=a+b==", "accessKey = [redacted]; AccountKey=[redacted]"},
             Case{"Uid=me;Pwd=hunter2;", "Uid=me;Pwd=[redacted];"},
             Case{"Password = hunter2; Server = h", "Password = [redacted]; Server = h"},
             Case{"sshpass -p hunter2 ssh h", "sshpass -p [redacted] ssh h"},
             Case{"curl -b 'id=hunter2' x", "curl -b 'id=[redacted]' x"},
             Case{R"("auth": "bWU6aHVudGVyMg==")", R"("auth": "[redacted]")"},
             Case{"<password>hunter2</password>", "<password>[redacted]</password>"},
             Case{"'password' => 'hunter2', :token => \"hunter2\"",
                  "'password' => '[redacted]', :token => \"[redacted]\""},
             Case{"password=pass(word password=$ecret1", "password=[redacted] password=[redacted]"},
             Case{"DB_PASSWORD=a,2{d\"e]f;rm x\nx", "DB_PASSWORD=[redacted];rm x\nx"},
             Case{R"({"output":"a\nDB_PASSWORD=a,2{d,f\nb"})",
                  R"({"output":"a\nDB_PASSWORD=[redacted]\nb"})"},
             Case{"password = correct.horse\nsecret=a(b)c", "password = [redacted]\nsecret=[redacted]"},
             Case{"config[\"password\"] = \"hunter2\"", "config[\"password\"] = \"[redacted]\""},
             Case{"password: str = b'hunter2'", "password: str = b'[redacted]'"},
             Case{"define('DB_PASSWORD', 'hunter2');", "define('DB_PASSWORD', '[redacted]');"},
             Case{R"(<add key="password" value="hunter2"/>)", R"(<add key="password" value="[redacted]"/>)"},
             Case{"{user: 'me', pass: 'hunter2'}", "{user: 'me', pass: '[redacted]'}"},
             Case{"$dbUser = 'me';\n$db_pass = 'hunter2';", "$dbUser = 'me';\n$db_pass = '[redacted]';"},
             Case{"APP_KEY=base64:Zq8hT3vLw9", "APP_KEY=[redacted]"},
             Case{"token = Zq8hT3vLw9", "token = [redacted]"},
             Case{"api_token: hunter2\nX-Auth-Token: swordfish",
                  "api_token: [redacted]\nX-Auth-Token: [redacted]"},
             Case{"{user: me, password: a9(b, x: 1}", "{user: me, password: [redacted], x: 1}"},
             Case{"user=me, password=swordfish, x=1", "user=me, password=[redacted], x=1"},
             Case{"sshpass -p 'a b' ssh -p 2222 h", "sshpass -p '[redacted]' ssh -p 2222 h"},
             Case{"curl -su me:hunter2 x", "curl -su me:[redacted] x"},
             Case{"CREATE USER me IDENTIFIED BY 'hunter2'", "CREATE USER me IDENTIFIED BY '[redacted]'"},
         })
        EXPECT_EQ(redact_secrets(c.text), c.shown);
    for (std::string_view text : {"",
                                  "git clone ssh://git@host/x",
                                  "unexpected token: foo",
                                  "max_tokens=4096 --max-tokens 100",
                                  "task-list",
                                  "the password is wrong",
                                  "mkdir -p a",
                                  "a\xff",
                                  "password=[redacted]",
                                  "risk-sk-free",
                                  "bearer of news",
                                  "cat: secret: No such file or directory",
                                  "bash: token: command not found",
                                  "src/token.cpp:12:5: error",
                                  "  TOKEN: ${{ secrets.TOKEN }}",
                                  "password: ${DB_PASSWORD}",
                                  "secret=null",
                                  "let token = lexer.next();",
                                  "password: string;",
                                  "self.token = token",
                                  "connect(token=word) or word == password == other",
                                  "password = form.password.data",
                                  "PASSWORD=`cat /run/word`",
                                  "private_key = /etc/ssl/word.pem",
                                  "existingSecret: db-word",
                                  "this.token=t.token,this.secret=t.secret;",
                                  "a.password===b.password&&a.token==b.token",
                                  "apiKey: process.env.OPENAI_API_KEY,",
                                  "const token = await getToken();",
                                  "token = Token(kind, text)",
                                  "Token::new(kind)",
                                  "token.begin = at_;",
                                  "case api_key: return 4;",
                                  "kLongestSecret = 512, is_secret = [](auto& c) {",
                                  "<label for=\"password\">Password:</label>",
                                  "DB_PASSWORD: \"${DB_PASSWORD}\"",
                                  "TOKEN=$(gh auth token)",
                                  "--token string   the token to use",
                                  R"({"token_type":"bearer","tokenizer":"gpt2","token_count":5})",
                                  R"("auth": "required")",
                                  R"_({"o":"word = input(\"Password: \")"})_",
                                  "User tests\ntest_pass: failed",
                                  R"({"refresh_token_expires_at":1700000000})",
                                  "tokens: 5.2k",
                                  "tokens=>tokens.length",
                                  "--password-file ~/word POSTGRES_PASSWORD_FILE=/run/secrets/db",
                                  "docker login h && docker run -p 80:80 x",
                                  "redis-cli keys x | grep -a y",
                                  "if (token === null)",
                                  "token = next2;",
                                  "echo \"token = next2;\" && x",
                                  "token = args[2]; Token: next2,",
                                  "tokens = text.split('\\n')",
                                  "config['password'] = word",
                                  R"({"password":{"type":"string"}})",
                                  R"("token_uri": "https://h/token")",
                                  "def f(password: Text | None = None, token: Text):",
                                  "secret := &v1.Secret{",
                                  "login(password=new_password)",
                                  "ERROR_PASSWORD_EXPIRED = 1330,",
                                  "print(\"Password: \") or print(\"x\")",
                                  ":param password: The new one",
                                  R"("js-tokens": "^4.0.0")",
                                  ".sk-folding-cube-2 ASIA_PACIFIC_REGION",
                                  "Bearer authentication",
                                  "{ Authorization: `Bearer ${token}`, 'Authorization': 'Bearer ' + token }",
                                  "curl -H \"Authorization: Bearer $TOKEN\" https://me:$TOKEN@h",
                                  "Access denied for user 'me'@'h' (using password: YES)",
                                  "me ALL=(ALL) NOPASSWD: /usr/bin/apt",
                                  "image: h/vault-secret:latest",
                                  "password: \"{{ vault_word }}\"",
                                  "wrong password: %s",
                                  "label_password: Nový klíč",
                                  "use cookie::Jar;",
                                  "find(\"-----BEGIN PRIVATE KEY-----\"); x",
                                  "no password submitted by the login form",
                                  "run(\"mysql -u me -p\", `mysql -p` asks for `word`)",
                                  "mysql -p\"$PASS\" && docker login h; docker run -p 80:80 x"})
        EXPECT_EQ(redact_secrets(text), text);
}

TEST(Secrets, AreKnownByTheirMakers) {
    for (const std::string start : {"xapp-1-", "gsk_", "ya29.a0.", "AGE-SECRET-KEY-1", "sk_test_"})
        EXPECT_EQ(redact_secrets("is " + start + std::string(60, 'A') + " one?"), "is [redacted] one?");
    const std::string bot = "123456789:AA" + std::string(33, 'x');
    EXPECT_EQ(redact_secrets(bot + " at https://h/bot" + bot + "/getMe"),
              "[redacted] at https://h/bot[redacted]/getMe");
    EXPECT_EQ(redact_secrets("gsk_buffer SG.x dapi"), "gsk_buffer SG.x dapi");
}

TEST(Secrets, AreNotCutInTheMiddle) {
    const std::string key = "sk-" + std::string(2000, 'a');
    EXPECT_TRUE(may_end_in_secret("key " + key));
    EXPECT_FALSE(may_end_in_secret("key " + key + " is it"));
    EXPECT_EQ(cut_before_secret("say sk-abcdefgh12345678", 12), 4u);
    EXPECT_EQ(cut_before_secret("say so", 3), 3u);
    EXPECT_EQ(safe_cut("short", 20), 5u);
    EXPECT_EQ(safe_cut("aé", 2), 1u);
    EXPECT_EQ(safe_cut("(https://host) more", 13), 1u);  // host.evil.example would be another one
    EXPECT_EQ(safe_cut("(https://host/p) more", 15), 15u);
    EXPECT_EQ(cut_before_secret("x " + std::string(600, 'b') + key, 620), 602u);
}

}  // namespace
}  // namespace zelk
