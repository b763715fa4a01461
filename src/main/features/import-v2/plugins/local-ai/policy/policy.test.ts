import { expect, it } from "vitest";
import { CLAUDE_CODE_LOCAL_PROFILE, CODEX_LOCAL_PROFILE } from "../local-ai-profile.ts";
import { classifyLocalAiArtifact } from "./classify-artifact.ts";
import { looksLikeLocalAiSensitiveValue, withoutSecrets } from "./secret-texts.ts";
import { matchSensitiveCategory } from "./sensitive-names.ts";
import { LocalAiSkipDiagnosticsAccumulator } from "./skip-diagnostics.ts";
import {
  flattenJsonEntries,
  renderFieldSummary,
  summarizeAllowlistedFields,
} from "./summarize-allowlisted-fields.ts";
import { LocalAiWarningAccumulator } from "./warning-accumulator.ts";

it.each([
  ["AGENTS.md", "include config instruction", "include config instruction"],
  ["agents.md", "include agents agent", "include agents agent"],
  ["Claude.md", "include null unknown", "include config instruction"],
  ["sessions/2025/a.JSONL", "include conversations codex-session-jsonl", "include null unknown"],
  ["projects/-a/b.jsonl", "include null unknown", "include conversations claude-code-project-jsonl"],
  ["prompts/a.md", "include commands prompt", "include null unknown"],
  ["skills/debug/settings.json", "summarize skills skill", "summarize skills skill"],
  ["plugins/settings.json", "summarize config config-summary", "summarize config config-summary"],
  ["accounts.json", "summarize accounts account-summary", "summarize accounts account-summary"],
  ["skills/a/.env.local", "skip null operational", "skip null operational"],
  ["skills/a/server.pem", "skip null operational", "skip null operational"],
  ["auth.json", "skip null operational", "skip null operational"],
  ["agents/auth-reviewer.md", "include agents agent", "include agents agent"],
  ["skills/x/references/token-usage.md", "include skills skill", "include skills skill"],
  ["skills/x/tokens.json", "skip null operational", "skip null operational"],
  ["commands/oauth-client-secret.md", "skip null operational", "skip null operational"],
  ["commands/auth-keys.md", "skip null operational", "skip null operational"],
  ["commands/node_modules/a.md", "skip null operational", "skip null operational"],
  ["logs/today.log", "skip null operational", "skip null operational"],
  ["notes.txt", "unknown null unknown", "unknown null unknown"],
])("takes from %s what a person wrote", (path, ofCodex, ofClaudeCode) => {
  const classify = (profile: typeof CODEX_LOCAL_PROFILE) => {
    const { action, family, artifactKind } = classifyLocalAiArtifact(profile, path);
    return `${action} ${family} ${artifactKind}`;
  };
  expect([classify(CODEX_LOCAL_PROFILE), classify(CLAUDE_CODE_LOCAL_PROFILE)]).toEqual([
    ofCodex,
    ofClaudeCode,
  ]);
});

it("knows by its name what kind of secret something is", () => {
  const names = {
    "private-api-key": "private-key",
    OPENAI_API_KEY: "api-key",
    auth_password: "auth-token",
    "my passphrase2": "password",
    credentials: "credential",
    clientSecret: "secret",
    accessToken: "auth-token",
    key: null,
    monkey: null,
    "": null,
    model: null,
  };
  for (const [name, category] of Object.entries(names))
    expect(matchSensitiveCategory(name), name).toBe(category);
  expect(matchSensitiveCategory("key", true)).toBe("secret");
});

it("stores of settings only what is known to be harmless", () => {
  const settings = {
    model: "opus",
    theme: `ghp_${"a1".repeat(18)}`,
    apiKey: "x",
    env: { TOKEN: "y" },
    other: 1,
  };
  const summary = summarizeAllowlistedFields(
    flattenJsonEntries(settings),
    new Set(["model", "theme"]),
    String,
  );
  expect(summary.droppedNonAllowlisted).toBe(1);
  expect(renderFieldSummary("Settings", summary)).toBe(
    "Settings\nmodel: opus\nLeft out because they may be secret: 3 (api-key 1, auth-token 1, secret 1)",
  );
});

it("takes secrets out of a text, and nothing else", () => {
  const jwt = `eyJ${"a".repeat(12)}.eyJ${"b".repeat(12)}.${"c".repeat(12)}`;
  expect(
    withoutSecrets(`export DB_PASSWORD="hunter2hunter2" && curl -H "Authorization: Bearer ${jwt}"`),
  ).toBe('export DB_PASSWORD="[secret]" && curl -H "Authorization: Bearer [secret]"');
  const start = "-----BEGIN RSA PRIVATE KEY-----";
  const end = "-----END RSA PRIVATE KEY-----";
  const encrypted = `Proc-Type: 4,ENCRYPTED\n\n${"MIIE".repeat(16)}`;
  expect(withoutSecrets(`${start}\n${encrypted}\n${end}`)).toBe("[secret]");
  expect(withoutSecrets(`${start}\\n${"MIIE".repeat(16)}\\n${"MIIE".repeat(9)}`)).toBe("[secret]");
  for (const text of [
    "const TOKEN=$(get)",
    "the secret of my key",
    "API_KEY=$OTHER_KEY",
    "git show 4f2a1c9",
    `A key begins with ${start} and goes on with letters that mean nothing to anybody`,
  ]) {
    expect(withoutSecrets(text)).toBe(text);
  }
  expect(["gpt-5.3-codex", "019c8a4c-ed82-79a1-aa28-7738fc5ab61a"].some(looksLikeLocalAiSensitiveValue)).toBe(
    false,
  );
  expect(looksLikeLocalAiSensitiveValue(["a", "a8F3kd93KDk2jd93kdKD93jdk39DKe93"])).toBe(true);
  expect(looksLikeLocalAiSensitiveValue([{ name: "a", password: "b" }])).toBe(true);
});

it("counts everything and keeps a few examples", () => {
  const diagnostics = new LocalAiSkipDiagnosticsAccumulator(2);
  diagnostics.append(["a", "b", "a", "a"].map((code, line) => ({ code, line })));
  expect(diagnostics.snapshot()).toEqual({
    samples: [0, 1, 2].map((line) => ({ code: line === 1 ? "b" : "a", line })),
    summary: { total: 4, sampled: 3, byCode: { a: 3, b: 1 }, sampleCapPerCode: 2 },
  });
  const warnings = new LocalAiWarningAccumulator();
  warnings.recordSensitive("api-key", 2);
  warnings.recordSensitive("secret", 0);
  expect(warnings.snapshot()).toEqual({
    total: 2,
    byCategory: [{ category: "sensitive-field-skipped", count: 2 }],
    samples: [],
  });
});
