/*
 * Reads a model file's metadata, judges it with a tiny probe request and then looks for faults in
 * the file itself. The first obstacle ends the check, and what is thrown on the way becomes a
 * failed check with its message, so callers need not catch.
 */
import { messageOf } from "../../../libs/message-of.ts";
import { findModelFileFault } from "../gguf/find-model-file-fault.ts";
import { GgufMetadataInspector } from "../gguf/gguf-metadata-inspector.ts";
import type { GgufMetadata } from "../gguf/read-gguf-metadata.ts";
import {
  describeErrors,
  evaluateUtilityCompatibility,
  type UtilityCompatibility,
} from "./evaluate-utility-compatibility.ts";
import type { LocalUtilityRequest } from "./utility-request.ts";

export type UtilityModelFileCheck =
  | {
      readonly ok: true;
      readonly realpath: string;
      readonly metadata: GgufMetadata;
      readonly compatibility: UtilityCompatibility;
    }
  | { readonly ok: false; readonly metadata?: GgufMetadata; readonly error: string };

/** So small that only the model decides. */
const PROBE: LocalUtilityRequest = {
  taskKind: "title",
  input: { text: "", contentType: "plain_text" },
  output: { kind: "text" },
};

/** Whether a file can become the utility model. */
export async function inspectUtilityModelFile(path: string): Promise<UtilityModelFileCheck> {
  // Declared outside the try so that a later failure can still tell which model it was about.
  let metadata: GgufMetadata | undefined;
  try {
    metadata = await new GgufMetadataInspector().inspect(path);
    const compatibility = evaluateUtilityCompatibility(PROBE, metadata);
    if (compatibility.state === "unsupported") {
      return { ok: false, metadata, error: describeErrors(compatibility) };
    }
    // Comes after the verdict, so an unsupported model is refused without this further look at the
    // file.
    const fault = await findModelFileFault(path);
    if (fault) return { ok: false, metadata, error: `This model file can't be used: ${fault}` };
    return { ok: true, realpath: metadata.modelPath, metadata, compatibility };
  } catch (error) {
    return { ok: false, ...(metadata && { metadata }), error: messageOf(error) };
  }
}
