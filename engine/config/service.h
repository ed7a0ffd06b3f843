#pragma once
#include <string_view>

// Where the services are that a person can have an account with ("https://host"), and who we are there. A
// build that is to use them sets them on the compiler's command line; one without says so where they are
// needed.
#ifndef ZELK_GATEWAY_ORIGIN
#define ZELK_GATEWAY_ORIGIN ""
#endif
#ifndef ZELK_SIGN_IN_ISSUER
#define ZELK_SIGN_IN_ISSUER ""
#endif
#ifndef ZELK_SIGN_IN_CLIENT_ID
#define ZELK_SIGN_IN_CLIENT_ID ""
#endif
#ifndef ZELK_PLATFORM_ORIGIN
#define ZELK_PLATFORM_ORIGIN ""
#endif
#ifndef ZELK_PLATFORM_TOOL
#define ZELK_PLATFORM_TOOL "com.brantel.cli"
#endif
#ifndef ZELK_CODEX_ISSUER
#define ZELK_CODEX_ISSUER ""
#endif
#ifndef ZELK_CODEX_CLIENT_ID
#define ZELK_CODEX_CLIENT_ID ""
#endif
#ifndef ZELK_CHATGPT_ORIGIN
#define ZELK_CHATGPT_ORIGIN ""
#endif
#ifndef ZELK_GROK_ISSUER
#define ZELK_GROK_ISSUER ""
#endif
#ifndef ZELK_GROK_CLIENT_ID
#define ZELK_GROK_CLIENT_ID ""
#endif
#ifndef ZELK_GROK_PROXY
#define ZELK_GROK_PROXY ""
#endif
#ifndef ZELK_GROK_PAGE_ORIGIN
#define ZELK_GROK_PAGE_ORIGIN ""
#endif
#ifndef ZELK_GOOGLE_ISSUER
#define ZELK_GOOGLE_ISSUER ""
#endif
#ifndef ZELK_GOOGLE_TOKEN_ORIGIN
#define ZELK_GOOGLE_TOKEN_ORIGIN ""
#endif
#ifndef ZELK_GOOGLE_CLIENT_ID
#define ZELK_GOOGLE_CLIENT_ID ""
#endif
#ifndef ZELK_GOOGLE_CLIENT_SECRET
#define ZELK_GOOGLE_CLIENT_SECRET ""
#endif
#ifndef ZELK_GOOGLE_SCOPE
#define ZELK_GOOGLE_SCOPE ""
#endif
#ifndef ZELK_GOOGLE_TERMS_PAGE
#define ZELK_GOOGLE_TERMS_PAGE ""
#endif
#ifndef ZELK_GOOGLE_CONNECTIONS_PAGE
#define ZELK_GOOGLE_CONNECTIONS_PAGE ""
#endif
#ifndef ZELK_GOOGLE_UPGRADE_PAGE
#define ZELK_GOOGLE_UPGRADE_PAGE "https://one.google.com/about/google-ai-plans"
#endif
#ifndef ZELK_GOOGLE_HELP_PAGE
#define ZELK_GOOGLE_HELP_PAGE "https://ai.google.dev/gemini-api/docs/troubleshooting"
#endif
#ifndef ZELK_GEMINI_ORIGIN
#define ZELK_GEMINI_ORIGIN "https://generativelanguage.googleapis.com"
#endif
#ifndef ZELK_RELEASE_ORIGIN
#define ZELK_RELEASE_ORIGIN ""
#endif
#ifndef ZELK_RELEASE_KEY
#define ZELK_RELEASE_KEY ""
#endif
#ifndef ZELK_RELEASE_NOTES_PAGE
#define ZELK_RELEASE_NOTES_PAGE ""
#endif
#ifndef ZELK_SOURCE_PAGE
#define ZELK_SOURCE_PAGE ""
#endif
#ifndef ZELK_XAI_ORIGIN
#define ZELK_XAI_ORIGIN ""
#endif
#ifndef ZELK_OPENROUTER_ORIGIN
#define ZELK_OPENROUTER_ORIGIN "https://openrouter.ai"
#endif
#ifndef ZELK_KIMI_ISSUER
#define ZELK_KIMI_ISSUER ""
#endif
#ifndef ZELK_KIMI_CLIENT_ID
#define ZELK_KIMI_CLIENT_ID ""
#endif
#ifndef ZELK_KIMI_MODELS
#define ZELK_KIMI_MODELS "https://api.kimi.com/coding/v1"
#endif
#ifndef ZELK_GITHUB_ORIGIN
#define ZELK_GITHUB_ORIGIN "https://github.com"
#endif
#ifndef ZELK_GITHUB_API_ORIGIN
#define ZELK_GITHUB_API_ORIGIN "https://api.github.com"
#endif
#ifndef ZELK_COPILOT_CLIENT_ID
#define ZELK_COPILOT_CLIENT_ID ""
#endif
#ifndef ZELK_COPILOT_MODELS
#define ZELK_COPILOT_MODELS "https://api.githubcopilot.com"
#endif
#ifndef ZELK_MIMO_ORIGIN
#define ZELK_MIMO_ORIGIN ""
#endif
#ifndef ZELK_SLACK_RELAY
#define ZELK_SLACK_RELAY ""
#endif
#ifndef ZELK_SLACK_API
#define ZELK_SLACK_API "https://slack.com"
#endif
#ifndef ZELK_OPENAI_ORIGIN
#define ZELK_OPENAI_ORIGIN "https://api.openai.com"
#endif
#ifndef ZELK_XAI_API_ORIGIN
#define ZELK_XAI_API_ORIGIN "https://api.x.ai"
#endif
#ifndef ZELK_COMMONS_ORIGIN
#define ZELK_COMMONS_ORIGIN "https://commons.wikimedia.org"
#endif
#ifndef ZELK_TELEGRAM_API
#define ZELK_TELEGRAM_API "https://api.telegram.org"
#endif
#ifndef ZELK_LISTING_ORIGIN
#define ZELK_LISTING_ORIGIN "https://lobehub.com"
#endif
#ifndef ZELK_PLUGIN_ORIGIN
#define ZELK_PLUGIN_ORIGIN "https://market.lobehub.com"
#endif
#ifndef ZELK_REGISTRY_ORIGIN
#define ZELK_REGISTRY_ORIGIN "https://registry.smithery.ai"
#endif
#ifndef ZELK_REGISTRY_PAGE
#define ZELK_REGISTRY_PAGE "https://smithery.ai"
#endif
#ifndef ZELK_CONTACT
#define ZELK_CONTACT "zelk@brantel.example"
#endif
#ifndef ZELK_SKILL_REPOSITORIES
#define ZELK_SKILL_REPOSITORIES "https://github.com/"
#endif
#ifndef ZELK_SKILL_CATALOGUE
#define ZELK_SKILL_CATALOGUE ""
#endif

namespace zelk::config {

constexpr std::string_view kGatewayOrigin = ZELK_GATEWAY_ORIGIN;
constexpr std::string_view kHomePage = "https://zelk.example";
constexpr std::string_view kDashboard = "https://dashboard.sorvane.example";

constexpr std::string_view kSignInIssuer = ZELK_SIGN_IN_ISSUER;
constexpr std::string_view kSignInClientId = ZELK_SIGN_IN_CLIENT_ID;
constexpr std::string_view kPlatformOrigin = ZELK_PLATFORM_ORIGIN;  // tells an account's teams and budgets
constexpr std::string_view kPlatformTool = ZELK_PLATFORM_TOOL;      // folder of the maker's own command line

constexpr std::string_view kCodexIssuer = ZELK_CODEX_ISSUER;
constexpr std::string_view kCodexClientId = ZELK_CODEX_CLIENT_ID;
constexpr std::string_view kChatGptOrigin = ZELK_CHATGPT_ORIGIN;  // serves the plan's models and its usage

constexpr std::string_view kGrokIssuer = ZELK_GROK_ISSUER;
constexpr std::string_view kGrokClientId = ZELK_GROK_CLIENT_ID;
constexpr std::string_view kGrokProxy = ZELK_GROK_PROXY;  // the same for Grok; its path ends in "/v1"
constexpr std::string_view kGrokPageOrigin = ZELK_GROK_PAGE_ORIGIN;  // whose script may call us back

constexpr std::string_view kGoogleIssuer = ZELK_GOOGLE_ISSUER;  // also where its sign-in page is
constexpr std::string_view kGoogleTokenOrigin = ZELK_GOOGLE_TOKEN_ORIGIN;
constexpr std::string_view kGoogleClientId = ZELK_GOOGLE_CLIENT_ID;
constexpr std::string_view kGoogleClientSecret = ZELK_GOOGLE_CLIENT_SECRET;
constexpr std::string_view kGoogleScope = ZELK_GOOGLE_SCOPE;  // lets Gemini models run on the person's plan
constexpr std::string_view kGoogleTermsPage = ZELK_GOOGLE_TERMS_PAGE;
constexpr std::string_view kGoogleConnectionsPage = ZELK_GOOGLE_CONNECTIONS_PAGE;
constexpr std::string_view kGoogleUpgradePage = ZELK_GOOGLE_UPGRADE_PAGE;  // of the plan that pays for Gemini
constexpr std::string_view kGoogleHelpPage = ZELK_GOOGLE_HELP_PAGE;

constexpr std::string_view kGeminiOrigin = ZELK_GEMINI_ORIGIN;    // open to anybody's key
constexpr std::string_view kReleaseOrigin = ZELK_RELEASE_ORIGIN;  // where new versions lie
constexpr std::string_view kReleaseKey = ZELK_RELEASE_KEY;        // vouches for them: Ed25519, in base64
constexpr std::string_view kReleaseNotesPage = ZELK_RELEASE_NOTES_PAGE;  // the version follows
constexpr std::string_view kSourcePage = ZELK_SOURCE_PAGE;               // of the repository
constexpr std::string_view kXaiOrigin = ZELK_XAI_ORIGIN;  // tells which of Grok's models see images

// Providers that a person signs in to from the window. Without a client id they take a key.
constexpr std::string_view kOpenRouterOrigin = ZELK_OPENROUTER_ORIGIN;
constexpr std::string_view kKimiIssuer = ZELK_KIMI_ISSUER;
constexpr std::string_view kKimiClientId = ZELK_KIMI_CLIENT_ID;
constexpr std::string_view kKimiModels = ZELK_KIMI_MODELS;  // its path ends in "/v1"
constexpr std::string_view kGitHubOrigin = ZELK_GITHUB_ORIGIN;
constexpr std::string_view kGitHubApiOrigin = ZELK_GITHUB_API_ORIGIN;
constexpr std::string_view kCopilotClientId = ZELK_COPILOT_CLIENT_ID;
constexpr std::string_view kCopilotModels = ZELK_COPILOT_MODELS;
constexpr std::string_view kMiMoOrigin = ZELK_MIMO_ORIGIN;  // of the page where a person lets us have a key
constexpr std::string_view kSlackRelay = ZELK_SLACK_RELAY;  // installs the bot of a workspace
constexpr std::string_view kSlackApi = ZELK_SLACK_API;
constexpr std::string_view kTelegramApi = ZELK_TELEGRAM_API;

// They make pictures and speech, and the last one has pictures for everybody.
constexpr std::string_view kOpenAiOrigin = ZELK_OPENAI_ORIGIN;
constexpr std::string_view kXaiApiOrigin = ZELK_XAI_API_ORIGIN;
constexpr std::string_view kCommonsOrigin = ZELK_COMMONS_ORIGIN;

// Catalogues of MCP servers and skills
constexpr std::string_view kListingOrigin = ZELK_LISTING_ORIGIN;
constexpr std::string_view kPluginOrigin = ZELK_PLUGIN_ORIGIN;  // how what is listed there is started
constexpr std::string_view kRegistryOrigin = ZELK_REGISTRY_ORIGIN;
constexpr std::string_view kRegistryPage = ZELK_REGISTRY_PAGE;

constexpr std::string_view kSkillRepositories = ZELK_SKILL_REPOSITORIES;  // where "owner/name" is
constexpr std::string_view kSkillCatalogue =
    ZELK_SKILL_CATALOGUE;  // a host and "/", before "owner/name/skill"

}  // namespace zelk::config
