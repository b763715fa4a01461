import { messageOf } from "../../../libs/message-of.ts";
import type { GgufFileReader } from "./gguf-file-reader.ts";
import type { GgufScalar } from "./gguf-value-type.ts";
import { quantizationNameOf } from "./quantization-name.ts";
import { readGgufEntries, readGgufHeader } from "./read-gguf-entries.ts";

/** What a model file says of itself. */
export interface GgufMetadata {
  /** Where it was read. */
  readonly modelPath: string;
  readonly architecture?: string;
  readonly modelName?: string;
  readonly tokenizerModel?: string;
  readonly chatTemplate?: string;
  /** In tokens. */
  readonly contextLength?: number;
  /** The form of its weights, as a number and by name. */
  readonly fileType?: number;
  readonly quantization?: string;
  /** The values that this record was made of, as they stand in the file. */
  readonly raw: Readonly<Record<string, GgufScalar>>;
  readonly warnings?: readonly string[];
}

const SELECTED_KEYS: ReadonlySet<string> = new Set([
  "general.architecture",
  "general.name",
  "general.basename",
  "tokenizer.ggml.model",
  "tokenizer.chat_template",
  "general.file_type",
]);
const CONTEXT_LENGTH = ".context_length";
const LARGE_LIST = 10_000;

/** Reads the description at the start of a model file, and nothing of the model itself. */
export async function readGgufMetadata(reader: GgufFileReader, modelPath: string): Promise<GgufMetadata> {
  const raw: Record<string, GgufScalar> = {};
  const warnings: string[] = [];
  try {
    const header = await readGgufHeader(reader);
    const entries = readGgufEntries(reader, header, { wantsText: isSelected });
    for await (const { key, value, list } of entries) {
      if (value !== undefined && isSelected(key)) raw[key] = value;
      if (list && list.length > LARGE_LIST) {
        warnings.push(`Skipped large GGUF metadata array ${key} (${list.length} values)`);
      }
    }
  } catch (cause) {
    throw new Error(`GGUF_METADATA_PARSE_ERROR: ${messageOf(cause)}`, { cause });
  }
  return { modelPath, ...describe(raw), raw, ...(warnings.length > 0 && { warnings }) };
}

function isSelected(key: string): boolean {
  return SELECTED_KEYS.has(key) || key.endsWith(CONTEXT_LENGTH);
}

function describe(raw: Readonly<Record<string, GgufScalar>>): Partial<GgufMetadata> {
  const textAt = (key: string) => (typeof raw[key] === "string" && raw[key] !== "" ? raw[key] : undefined);
  const architecture = textAt("general.architecture");
  const modelName = textAt("general.name") ?? textAt("general.basename");
  const tokenizerModel = textAt("tokenizer.ggml.model");
  const chatTemplate = textAt("tokenizer.chat_template");
  const contextLength = findContextLength(raw, architecture);
  const fileType = raw["general.file_type"];
  return {
    ...(architecture && { architecture }),
    ...(modelName && { modelName }),
    ...(tokenizerModel && { tokenizerModel }),
    ...(chatTemplate && { chatTemplate }),
    ...(contextLength && { contextLength }),
    ...(Number.isInteger(fileType) && {
      fileType: fileType as number,
      quantization: quantizationNameOf(fileType as number),
    }),
  };
}

/** Of a model that has parts of other architectures, its own counts. */
function findContextLength(
  raw: Readonly<Record<string, GgufScalar>>,
  architecture: string | undefined,
): number | undefined {
  const keys = [`${architecture}${CONTEXT_LENGTH}`, ...Object.keys(raw)];
  const key = keys.find((name) => name.endsWith(CONTEXT_LENGTH) && typeof raw[name] === "number");
  return key === undefined ? undefined : (raw[key] as number);
}
