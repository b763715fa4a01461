import type { HistoryMessage } from "../../../../../shared/agent/agent-threads.ts";
import { unfinishedAnswerIdOf } from "../../../../../shared/agent/turn-message-ids.ts";

type KeptAnswer = Pick<HistoryMessage, "id" | "executionId" | "ir">;

const NONE: ReadonlySet<string> = new Set();

/**
 * The entries that the model had read when it named them, by their ids. None as long as it writes: a number that it has
 * made up leads to some other entry. Undefined where nobody has noted them, as in old answers.
 */
export function listReadEntries(answer: KeptAnswer | undefined): ReadonlySet<string> | undefined {
  if (!answer) return NONE;
  const { id, executionId = "", ir } = answer;
  if (!ir) return id === unfinishedAnswerIdOf(executionId) ? NONE : undefined;
  return new Set(ir.nodes.flatMap((node) => (node.kind === "inline" && node.validated ? node.id : [])));
}
