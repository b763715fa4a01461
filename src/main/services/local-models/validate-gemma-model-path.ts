import { basename } from "node:path";
import { validateGgufPath } from "./validate-gguf-path.ts";

export type GemmaPathCheck =
  | { readonly ok: true; readonly realpath: string; readonly modelId: string }
  | { readonly ok: false; readonly error: string };

const MODELS_BY_SIZE = [
  ["26ba4b", "gemma-4-26b-a4b-it"],
  ["31b", "gemma-4-31b-it"],
  ["e4b", "gemma-4-e4b-it"],
  ["e2b", "gemma-4-e2b-it"],
] as const;

/** Whether a path leads to an instruct model of Gemma 4. */
export async function validateGemmaModelPath(path: unknown): Promise<GemmaPathCheck> {
  const check = await validateGgufPath(path);
  if (!check.ok) return check;
  const modelId = detectGemmaModelId(check.realpath);
  return modelId
    ? { ...check, modelId }
    : { ok: false, error: "file name does not tell a Gemma 4 instruct model" };
}

/** Which Gemma 4 instruct model a file is, by its name. */
export function detectGemmaModelId(path: string): string | undefined {
  const name = basename(path).toLowerCase();
  if (!/\b(?:it|instruct)\b/.test(name.replace(/[-_.]/g, " "))) return undefined;
  const letters = name.replace(/[^a-z0-9]/g, "");
  // Earlier models come in sizes that look like names of this one.
  if (!letters.includes("gemma4")) return undefined;
  return MODELS_BY_SIZE.find(([size]) => letters.includes(size))?.[1];
}

export function isGemmaModelId(modelId: string): boolean {
  return MODELS_BY_SIZE.some(([, id]) => id === modelId);
}
