import { isGrantOf } from "../../attachments/resolution/turn-grants.ts";
import type { RunTools } from "../../tools/run-tools.ts";
import type { WorkspacePlace } from "../../workspace/agent-workspace-store.ts";
import { attemptStage } from "../turns/attempt-stage.ts";
import type { ChatRunnerParts } from "./chat-runner-parts.ts";

interface Run extends WorkspacePlace {
  readonly executionId: string;
}

const READING_TOOLS = ["fs.workspace.list", "fs.workspace.read"];

/**
 * Has a model see from the start what reads the files of earlier questions. False where there is nothing to read, or it may
 * not.
 */
export async function offerEarlierFiles(
  tools: RunTools,
  { executionId, ...place }: Run,
  { workspaces }: Pick<ChatRunnerParts, "workspaces">,
): Promise<boolean> {
  if (!READING_TOOLS.every((actionId) => tools.catalog.getByActionId(actionId))) return false;
  const look = async () => workspaces?.listAttached(place);
  const files = await attemptStage(executionId, "Failed to look for files of earlier questions", look);
  // Of a picture, a model would only get the bytes.
  const readable = files?.filter(({ mimeType }) => !mimeType?.startsWith("image/")) ?? [];
  if (readable.every(({ grantId }) => isGrantOf(executionId, grantId))) return false;
  tools.load(READING_TOOLS);
  return true;
}
