import { readOnBy } from "../../../vault-query/reading/tell-part.ts";
import { excerptOf } from "../../../vault-query/shorten-content.ts";
import { isGrantOf } from "../../attachments/resolution/turn-grants.ts";
import type { WorkspaceManifestEntry } from "../../workspace/agent-workspace.ts";
import { attemptStage } from "../turns/attempt-stage.ts";
import type { EarlierAttachmentParts, OfferedTools, WantedAnswer } from "./offer-earlier-attachments.ts";
import type { EarlierAttachments } from "./tell-earlier-attachments.ts";

const LISTING_TOOL = "fs.workspace.list";
const READING_TOOL = "fs.workspace.read";
const LONGEST_NAME = 80;

/** Names the files of earlier questions to a model, and has it see from the start what reads them. */
export async function offerEarlierFiles(
  tools: OfferedTools,
  { executionId, ...place }: WantedAnswer,
  { workspaces }: EarlierAttachmentParts,
): Promise<EarlierAttachments> {
  const look = async () => workspaces?.listAttached(place);
  const files = await attemptStage(executionId, "Failed to look for files of earlier questions", look);
  const earlier = files?.filter(({ grantId }) => !isGrantOf(executionId, grantId)).reverse() ?? [];
  const canRead = tools.hasTool(LISTING_TOOL) && tools.hasTool(READING_TOOL) && !earlier.every(isPicture);
  if (canRead) tools.load([LISTING_TOOL, READING_TOOL]);
  return {
    names: [...new Set(earlier.map(describe))],
    readsOn: readOnBy(tools.hasTool, LISTING_TOOL, "without a workspaceId"),
    howToRead: canRead ? `files with ${LISTING_TOOL} and ${READING_TOOL}` : undefined,
  };
}

const isPicture = ({ mimeType }: WorkspaceManifestEntry): boolean => mimeType?.startsWith("image/") ?? false;

function describe(file: WorkspaceManifestEntry): string {
  const name = excerptOf(file.originalName ?? file.logicalPath, LONGEST_NAME);
  // Reading it would give a model nothing but its bytes.
  return isPicture(file) ? `${name} (a picture, which you can’t see again)` : name;
}
