import type { GgufMetadata } from "../gguf/read-gguf-metadata.ts";

interface ModelWords {
  readonly architecture: string;
  /** All that the file says of its model, its chat template included. */
  readonly all: string;
}

// The first that matches decides.
const FAMILIES = [
  ["gemma4", ({ architecture, all }) => architecture === "gemma4" || /\bgemma\s*4\b/.test(all)],
  ["gemma", ({ all }) => all.includes("gemma")],
  ["ministral", ({ all }) => all.includes("ministral")],
  ["mistral3", ({ all }) => /mistral ?3/.test(all)],
  ["mistral", ({ all }) => all.includes("mistral")],
  ["qwen35", ({ architecture, all }) => architecture === "qwen35" || all.includes("qwen3 5")],
  ["qwen3", ({ all }) => all.includes("qwen3")],
  ["qwen", ({ all }) => all.includes("qwen")],
  ["llama", ({ all }) => all.includes("llama")],
] as const satisfies readonly (readonly [string, (words: ModelWords) => boolean])[];

export type UtilityModelFamily = (typeof FAMILIES)[number][0] | "unknown";
export type UtilityPromptFamily = "mistral-instruct" | "qwen-im";

const QWENS: ReadonlySet<UtilityModelFamily> = new Set(["qwen35", "qwen3", "qwen"]);
const UTILITY_CAPABLE: ReadonlySet<UtilityModelFamily> = new Set([
  "ministral",
  "mistral3",
  "mistral",
  ...QWENS,
]);

export function isUtilityCapable(family: UtilityModelFamily): boolean {
  return UTILITY_CAPABLE.has(family);
}

export function detectUtilityModelFamily(metadata: GgufMetadata): UtilityModelFamily {
  const { architecture, modelName, tokenizerModel, chatTemplate } = metadata;
  const words = {
    architecture: normalize(architecture),
    all: [architecture, modelName, tokenizerModel, chatTemplate].map(normalize).join(" "),
  };
  return FAMILIES.find(([, matches]) => matches(words))?.[0] ?? "unknown";
}

/** How the model wants to be talked to, where that is known well enough to keep it within bounds. */
export function detectUtilityPromptFamily(
  family: UtilityModelFamily,
  { chatTemplate }: GgufMetadata,
): UtilityPromptFamily | undefined {
  if (!chatTemplate || !isUtilityCapable(family)) return undefined;
  const template = normalize(chatTemplate);
  if (template.includes("[inst]") || template.includes("mistral")) return "mistral-instruct";
  const hasTurns = template.includes("<|im start|>") && template.includes("<|im end|>");
  return QWENS.has(family) && hasTurns ? "qwen-im" : undefined;
}

function normalize(text = ""): string {
  return text.toLowerCase().replace(/[-_.]/g, " ");
}
