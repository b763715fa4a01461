import { extname } from "node:path";
import type { ActionInvocationContext } from "../../../../services/action-registry/action-definition.ts";
import { actsForAnAgent } from "../../../../services/action-registry/gates/acts-for-an-agent.ts";
import {
  type FilePart,
  MOST_BYTES_READ,
} from "../../../../services/agent/receipts/project-resolved-bytes.ts";
import type { ResolvedBytes } from "./resolve-result.ts";

interface PartRequest {
  readonly tool: string;
  /** Which file is read, in the words of the tool's input. */
  readonly target: string;
  readonly offset: number | undefined;
}

/** People are shown the file itself. Models read its text, as much as they can take at a time. */
export async function readPartForModel(
  { bytes, receipt: { targetPath } }: ResolvedBytes,
  { tool, target, offset = 0 }: PartRequest,
  { ctx, surface }: ActionInvocationContext,
): Promise<{ readonly forModel?: FilePart }> {
  if (!actsForAnAgent(ctx.type, surface)) return {};
  const [{ readFileText }, { detectUploadType }] = await Promise.all([
    import("../../../../services/agent/attachments/extraction/read-file-text.ts"),
    import("../../../../services/agent/attachments/resolution/pending-upload.ts"),
  ]);
  // Stored files are called after their content, which would say nothing.
  const fileName = `file${extname(targetPath)}`;
  const part = { buffer: bytes, fileName, offset, mostBytes: MOST_BYTES_READ };
  const { hasText, text, length } = await readFileText(part);
  const end = offset + text.length;
  const readsOn = { tool, input: `${target}, offset ${end}` };
  return {
    forModel: {
      hasText,
      text,
      offset,
      mimeType: detectUploadType({ fileName }, bytes),
      ...(hasText && end < length && { readsOn }),
    },
  };
}
