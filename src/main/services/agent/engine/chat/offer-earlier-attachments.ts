import type { DatastoreScope } from "../../../../database/context/datastore-scope.ts";
import type { RunTools } from "../../tools/run-tools.ts";
import type { WorkspacePlace } from "../../workspace/agent-workspace-store.ts";
import type { ChatRunnerParts } from "./chat-runner-parts.ts";
import { offerEarlierEntries } from "./offer-earlier-entries.ts";
import { offerEarlierFiles } from "./offer-earlier-files.ts";

/** An answer that is wanted in a conversation. */
export interface WantedAnswer extends WorkspacePlace {
  readonly executionId: string;
  /** What may be read for it. */
  readonly datastoreScope: DatastoreScope | undefined;
}

export type EarlierAttachmentParts = Pick<ChatRunnerParts, "stores" | "database" | "workspaces">;
export type OfferedTools = Pick<RunTools, "hasTool" | "load">;

/**
 * Names to a model what was attached to earlier questions, and has it see from the start what reads that. Empty where there
 * is nothing.
 */
export async function offerEarlierAttachments(
  tools: OfferedTools,
  answer: WantedAnswer,
  parts: EarlierAttachmentParts,
): Promise<string> {
  const files = await offerEarlierFiles(tools, answer, parts);
  const entries = await offerEarlierEntries(tools, answer, parts);
  return [files, entries].filter(Boolean).join("\n\n");
}
