import type { DatastoreScope } from "../../../../database/context/datastore-scope.ts";
import type { RunTools } from "../../tools/run-tools.ts";
import type { WorkspacePlace } from "../../workspace/agent-workspace-store.ts";
import type { ChatRunnerParts } from "./chat-runner-parts.ts";
import { offerEarlierEntries } from "./offer-earlier-entries.ts";
import { offerEarlierFiles } from "./offer-earlier-files.ts";
import { tellEarlierAttachments } from "./tell-earlier-attachments.ts";

/** An answer that is wanted in a conversation. */
export interface WantedAnswer extends WorkspacePlace {
  readonly executionId: string;
  /** What may be read for it. */
  readonly datastoreScope: DatastoreScope | undefined;
  /** How much its model reads. */
  readonly inputBudget: number;
}

export type EarlierAttachmentParts = Pick<ChatRunnerParts, "stores" | "database" | "workspaces">;
export type OfferedTools = Pick<RunTools, "hasTool" | "load">;

const MOST_CHARACTERS = 2000;
/** The models of small computers have hardly room for what was said. */
const CHARACTERS_PER_TOKEN_OF_BUDGET = 0.1;

/**
 * Names to a model what was attached to earlier questions, and has it see from the start what reads that. Empty where there
 * is nothing.
 */
export async function offerEarlierAttachments(
  tools: OfferedTools,
  answer: WantedAnswer,
  parts: EarlierAttachmentParts,
): Promise<string> {
  const entries = await offerEarlierEntries(tools, answer, parts);
  const files = await offerEarlierFiles(tools, answer, parts);
  const mostCharacters = Math.min(MOST_CHARACTERS, answer.inputBudget * CHARACTERS_PER_TOKEN_OF_BUDGET);
  // The files for which there is no room are listed by a tool.
  return tellEarlierAttachments([entries, files], mostCharacters);
}
