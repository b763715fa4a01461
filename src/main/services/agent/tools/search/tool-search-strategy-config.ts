/** What a provider may learn of the tools that its model doesn't see yet. */
export type ToolSearchPrivacyMode = "local-only" | "provider-visible-tools" | "provider-visible-namespaces";

export interface ToolSearchStrategyConfig {
  readonly enabled: boolean;
  /** With fewer tools than these the model sees them all. */
  readonly activationToolCount: number;
  /** How many tools the model sees from the start. */
  readonly eagerToolCount: number;
  /** How many tools one search may load. */
  readonly localSearchLimit: number;
  readonly privacyMode: ToolSearchPrivacyMode;
  readonly anthropicNativeEnabled: boolean;
  readonly anthropicMode: "bm25" | "regex";
  readonly openaiHostedEnabled: boolean;
  readonly openaiClientEnabled: boolean;
}

const DEFAULTS: ToolSearchStrategyConfig = {
  enabled: true,
  activationToolCount: 30,
  eagerToolCount: 20,
  localSearchLimit: 8,
  privacyMode: "provider-visible-tools",
  anthropicNativeEnabled: true,
  anthropicMode: "bm25",
  openaiHostedEnabled: true,
  openaiClientEnabled: true,
};

export function normalizeToolSearchConfig(
  config: Partial<ToolSearchStrategyConfig> = {},
): ToolSearchStrategyConfig {
  const given = Object.fromEntries(Object.entries(config).filter(([, value]) => value !== undefined));
  const merged: ToolSearchStrategyConfig = { ...DEFAULTS, ...given };
  const count = (name: "activationToolCount" | "eagerToolCount" | "localSearchLimit") =>
    Number.isFinite(merged[name]) ? Math.max(Math.floor(merged[name]), 0) : DEFAULTS[name];
  return {
    ...merged,
    activationToolCount: count("activationToolCount"),
    eagerToolCount: count("eagerToolCount"),
    localSearchLimit: count("localSearchLimit"),
  };
}
