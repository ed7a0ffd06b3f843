/*
 * Holds a fixed table of model services, each row with an id, a label, an address and perhaps a
 * model to begin with, and hands it out as a read-only span. known_provider() searches it by id,
 * and add_known_provider() copies a row into a NewProvider, from which a connection in the
 * settings is made. From then on the saved entry stands by itself: a new address or model here
 * reaches only connections added later, while the label is looked up by id whenever connections
 * are listed. The gateway's row has no address, and add_provider() handles that id before it
 * checks one.
 */
#include "background/providers/providers.h"

namespace zelk::background {
namespace {

// The first ones are offered at once, the others behind a search.
constexpr KnownProvider kKnown[] = {
    {"gateway", "Sorvane", "", ""},
    {"openrouter", "OpenRouter", "https://openrouter.ai/api/v1", "openrouter/auto"},
    {"anthropic", "Anthropic", "https://api.anthropic.com/v1", "claude-sonnet-5-6", true},
    {"gemini", "Google AI Studio", "https://generativelanguage.googleapis.com/v1beta/openai",
     "gemini-3.8-flash"},
    {"deepseek", "DeepSeek", "https://api.deepseek.com/v1", "deepseek-flash"},
    {"mistral", "Mistral", "https://api.mistral.ai/v1", "mistral-large-latest"},
    {"xai", "xAI", "https://api.x.ai/v1", ""},
    {"groq", "Groq", "https://api.groq.com/openai/v1", ""},
    {"zai", "Z.ai GLM", "https://api.z.ai/api/paas/v4", "glm-5.4"},
    {"qwen", "Alibaba Qwen", "https://dashscope-intl.aliyuncs.com/compatible-mode/v1", "qwen4-max"},
    {"ollama-local", "Ollama", "http://127.0.0.1:11434/v1", "", false, false},
    {"lmstudio", "LM Studio", "http://127.0.0.1:1234/v1", "", false, false},

    {"cerebras", "Cerebras", "https://api.cerebras.ai/v1", ""},
    {"together", "Together", "https://api.together.xyz/v1", ""},
    {"fireworks", "Fireworks", "https://api.fireworks.ai/inference/v1", ""},
    {"deepinfra", "DeepInfra", "https://api.deepinfra.com/v1/openai", ""},
    {"huggingface", "Hugging Face", "https://router.huggingface.co/v1", ""},
    {"nebius", "Nebius", "https://api.studio.nebius.com/v1", ""},
    {"sambanova", "SambaNova", "https://api.sambanova.ai/v1", ""},
    {"cohere", "Cohere", "https://api.cohere.ai/compatibility/v1", "command-a-plus-05-2026"},
    {"perplexity", "Perplexity", "https://api.perplexity.ai", "sonar-pro"},
    {"requesty", "Requesty", "https://router.requesty.ai/v1", ""},
    {"moonshot", "Moonshot Kimi", "https://api.moonshot.ai/v1", ""},
    {"zai-coding", "Z.ai Coding Plan", "https://api.z.ai/api/coding/paas/v4", "glm-5.4"},
    {"minimax", "MiniMax", "https://api.minimax.io/v1", "MiniMax-M4"},
    {"opencode-zen", "OpenCode Zen", "https://opencode.ai/zen/v1", ""},
    {"inception", "Inception", "https://api.inceptionlabs.ai/v1", ""},
    {"venice", "Venice", "https://api.venice.ai/api/v1", ""},
    {"novita", "Novita AI", "https://api.novita.ai/openai", ""},
    {"chutes", "Chutes", "https://llm.chutes.ai/v1", ""},
    {"baseten", "Baseten", "https://inference.baseten.co/v1", ""},
    {"siliconflow", "SiliconFlow", "https://api.siliconflow.com/v1", ""},
    {"nvidia", "NVIDIA NIM", "https://integrate.api.nvidia.com/v1", ""},
    {"poe", "Poe", "https://api.poe.com/v1", ""},
    {"nano-gpt", "NanoGPT", "https://nano-gpt.com/api/v1", "z-ai/glm-5.3"},
    {"wandb", "CoreWeave Inference (W&B)", "https://api.inference.wandb.ai/v1", "zai-org/GLM-5.3"},
    {"digitalocean", "DigitalOcean", "https://inference.do-ai.run/v1", "deepseek-v4.1-flash"},
    {"scaleway", "Scaleway", "https://api.scaleway.ai/v1", ""},
    {"ovhcloud", "OVHcloud", "https://oai.endpoints.kepler.ai.cloud.ovh.net/v1", ""},
    {"friendli", "Friendli", "https://api.friendli.ai/serverless/v1", "zai-org/GLM-5.4"},
    {"featherless", "Featherless", "https://api.featherless.ai/v1", "Qwen/Qwen3.8-27B"},
    {"parasail", "Parasail", "https://api.parasail.io/v1", ""},
    {"upstage", "Upstage Solar", "https://api.upstage.ai/v1", "solar-pro-4"},
    {"stepfun", "StepFun", "https://api.stepfun.com/v1", "step-5"},
    {"byteplus", "BytePlus ModelArk", "https://ark.ap-southeast.bytepluses.com/api/v3",
     "dola-seed-2-1-turbo-260628"},
    {"volcengine", "Volcengine Ark (China)", "https://ark.cn-beijing.volces.com/api/v3",
     "doubao-seed-2-2-turbo-261215"},
    {"zhipu", "Zhipu GLM (China)", "https://open.bigmodel.cn/api/paas/v4", "glm-5.4"},
    {"moonshot-cn", "Moonshot Kimi (China)", "https://api.moonshot.cn/v1", "kimi-k3.1-pro"},
    {"minimax-cn", "MiniMax (China)", "https://api.minimaxi.com/v1", "MiniMax-M4"},
    {"siliconflow-cn", "SiliconFlow (China)", "https://api.siliconflow.cn/v1", ""},
    {"ollama-cloud", "Ollama Cloud", "http://127.0.0.1:11434/v1", "gpt-oss:120b-cloud", false, false},
    {"llama-cpp", "llama.cpp", "http://127.0.0.1:9931/v1", "", false, false},
    {"vllm", "vLLM", "http://127.0.0.1:8000/v1", "", false, false},
    {"jan", "Jan", "http://127.0.0.1:1337/v1", "", false, false},
};

}  // namespace

// The id finds a row, so it must be unique: a search stops at the first match. Addresses and names
// may repeat: "ollama-local" and "ollama-cloud" share an address, and name() cuts "Moonshot Kimi
// (China)" to "Moonshot Kimi", which is another row's label. Ids are also keys in settings.json,
// so after a rename here, connections saved before no longer match and show their bare id as
// label. The gateway's row has to stay, because has_gateway() dereferences its lookup untested.
// The table lives as long as the program, so the span and pointers into it don't expire.
std::span<const KnownProvider> known_providers() { return kKnown; }

}  // namespace zelk::background
