import { coerce, gte } from "semver";
import type { ProviderInstance } from "../../../../../../shared/external-agent/provider-instance.ts";
import { isRecord, type PlainRecord } from "../../../../../../shared/values.ts";
import { PROVIDER_KEY_VARIABLES } from "../../runtime/resolve-billing-source.ts";

/** What the program could do by itself. In the vault's conversations it has the vault's tools alone. */
export const CODEX_DISABLED_FEATURES: readonly string[] = [
  "shell_tool",
  "unified_exec",
  "shell_snapshot",
  "hooks",
  "computer_use",
  "view_image",
  "plugins",
  "remote_plugin",
  "apps",
  "skill_mcp_dependency_install",
  "tool_suggest",
  "browser_use",
  "browser_use_external",
  "in_app_browser",
  "image_generation",
  "multi_agent",
  "multi_agent_v2",
  "goals",
  "memories",
  "sleep_tool",
  // Without a network, no turn would ever end.
  "unbounded_connection_retries",
];

/** Goes with every thread. */
export function buildCodexManagedConfig(): PlainRecord {
  return {
    approval_policy: "never",
    sandbox_mode: "read-only",
    web_search: "disabled",
    project_doc_max_bytes: 0,
    project_doc_fallback_filenames: [],
    mcp_servers: {},
    plugins: {},
    apps: {
      _default: {
        enabled: false,
        destructive_enabled: false,
        open_world_enabled: false,
        default_tools_enabled: false,
        default_tools_approval_mode: "prompt",
      },
    },
    features: Object.fromEntries(CODEX_DISABLED_FEATURES.map((feature) => [feature, false])),
    tools: { view_image: false },
    tool_suggest: { discoverables: [], disabled_tools: [] },
    history: { persistence: "none" },
    analytics: { enabled: false },
    feedback: { enabled: false },
  };
}

const TAKES_AGENT_SETTINGS_SINCE = "0.145.0";

/** Keeps it from calling in other agents. Earlier versions fail over the setting, so its greeting decides. */
export function buildAgentSettings(greeting: unknown): PlainRecord {
  const version = isRecord(greeting) ? coerce(String(greeting.userAgent)) : null;
  return version && gte(version, TAKES_AGENT_SETTINGS_SINCE) ? { agents: { enabled: false } } : {};
}

export const CODEX_APPROVAL_POLICY = { approvalPolicy: "never" } as const;
export const CODEX_SANDBOX_POLICY = { type: "readOnly", networkAccess: false } as const;

/** The settings of the program's own home, each as TOML writes it. */
export const CODEX_MANAGED_ENTRIES = toEntries({
  ...buildCodexManagedConfig(),
  // Only so can it ask the user, whom we ask for it.
  features: { ...(buildCodexManagedConfig().features as PlainRecord), default_mode_request_user_input: true },
  suppress_unstable_features_warning: true,
  skills: { include_instructions: false, bundled: { enabled: false } },
  // The user's sign-in is linked as a file.
  cli_auth_credentials_store: "file",
  check_for_update_on_startup: false,
});

// Without this the program wants a sign-in, and would keep the key in its home.
const PAID_BY_KEY = toEntries({
  model_provider: "openai-by-key",
  model_providers: {
    "openai-by-key": {
      name: "OpenAI",
      base_url: "https://api.openai.com/v1",
      wire_api: "responses",
      env_key: PROVIDER_KEY_VARIABLES.codex,
    },
  },
});

/** They hold over whatever settings the program finds elsewhere on the computer. */
export const CODEX_APP_SERVER_ARGS: readonly string[] = Object.entries(CODEX_MANAGED_ENTRIES).flatMap(
  ([key, value]) => ["-c", `${key}=${value}`],
);

export function renderCodexConfigFile({
  billingPreference,
}: Pick<ProviderInstance, "billingPreference">): string {
  const entries = { ...CODEX_MANAGED_ENTRIES, ...(billingPreference === "api_billed" && PAID_BY_KEY) };
  return Object.entries(entries)
    .map(([key, value]) => `${key} = ${value}\n`)
    .join("");
}

function toEntries(settings: PlainRecord): Readonly<Record<string, string>> {
  return Object.fromEntries(Object.entries(settings).map(([key, value]) => [key, toTomlLiteral(value)]));
}

/** For texts without control characters, numbers, booleans, and lists and records of them. */
function toTomlLiteral(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(toTomlLiteral).join(", ")}]`;
  if (typeof value !== "object" || value === null) return JSON.stringify(value);
  const members = Object.entries(value).map(([key, member]) => `${key} = ${toTomlLiteral(member)}`);
  return members.length > 0 ? `{ ${members.join(", ")} }` : "{}";
}
