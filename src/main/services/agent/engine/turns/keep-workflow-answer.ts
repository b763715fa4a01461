import { z } from "zod";
import { AgentEventType } from "../../../../../../shared/agent/agent-event-type.ts";
import { CITATIONS } from "../../../../../../shared/agent/citations.ts";
import type { LateAnswer } from "../../../../../../shared/agent/late-answer.ts";
import { answerIdOf } from "../../../../../../shared/agent/turn-message-ids.ts";
import { buildCitationMap } from "../../../vault-query/citations/citation-map.ts";
import { WorkflowCitationSchema } from "../../workflows/knowledge-query/format-results-step.ts";
import type { EnginePublisher } from "../engine-publisher.ts";
import { annotateAnswer } from "./annotate-answer.ts";
import { isConversationGone } from "./is-conversation-gone.ts";
import type { AnswerPlaces } from "./write-answer.ts";

export interface WorkflowAnswerParts extends AnswerPlaces {
  readonly publisher: Pick<EnginePublisher, "publish">;
}

/** Who wants to know what a workflow finds out. */
export interface WorkflowAsker {
  readonly executionId: string;
  readonly threadId: string;
  readonly vaultId: string;
  /** Of the answer during which it was called. */
  readonly runExecutionId?: string | undefined;
}

/** What a workflow has to say, if it answers in words. */
const WorkflowAnswerSchema = z.object({
  response: z.string().trim().min(1),
  citations: z.array(WorkflowCitationSchema).default([]),
});
type WorkflowAnswer = z.output<typeof WorkflowAnswerSchema>;

const LINKED_CITATION = /(\[S\d+\])\(kestrune:\/\/block\/\d+\)/g;
const NUMBERED = /S\d+/g;

/** Makes what a workflow has found out a message of the conversation that wanted to know it. */
export async function keepWorkflowAnswer(
  parts: WorkflowAnswerParts,
  asker: WorkflowAsker,
  output: unknown,
): Promise<void> {
  const { data: answer } = WorkflowAnswerSchema.safeParse(output);
  if (answer) await say(parts, asker, citeByBlocks(answer));
}

/** Whoever was told that a result will come doesn't wait for it in vain. */
export async function explainWorkflowFailure(
  parts: WorkflowAnswerParts,
  asker: WorkflowAsker,
  reason: string,
): Promise<void> {
  const text = `I couldn’t find out what I wanted to look up for you. ${reason}`;
  await say(parts, asker, { text, citationMap: {} });
}

async function say(
  { stores, database, publisher }: WorkflowAnswerParts,
  { executionId, threadId, vaultId, runExecutionId }: WorkflowAsker,
  { text, citationMap }: ReturnType<typeof citeByBlocks>,
): Promise<void> {
  if (await isConversationGone(stores, threadId)) return;
  const steps = [{ modelResponse: { promptProjection: { citationMap } } }];
  const answer = { executionId, threadId, text, steps, name: "assistant message" } as const;
  const notes = await annotateAnswer(answer, () => database.vault(vaultId));
  await stores.messageStore.append(threadId, [
    {
      id: answerIdOf(executionId),
      role: "assistant",
      content: text,
      stepIndex: 0,
      tokenCount: null,
      createdAt: new Date().toISOString(),
      executionId,
      ...notes,
    },
  ]);
  const lateAnswer: LateAnswer = { executionId, ...(runExecutionId && { runExecutionId }) };
  publisher.publish(AgentEventType.THREAD_UPDATED, { threadId, lateAnswer });
}

/** A workflow counts its sources from 1, as the answers before it have done: here each is called by its block. */
function citeByBlocks({ response, citations }: WorkflowAnswer) {
  const known = citations.filter(({ blockId }) => /^\d+$/.test(blockId));
  const handles = new Map(known.map(({ sourceHandle, blockId }) => [sourceHandle, `B${blockId}`]));
  const text = response
    .replace(LINKED_CITATION, "$1")
    .replace(CITATIONS, (citation) => citation.replace(NUMBERED, (handle) => handles.get(handle) ?? handle));
  const sources = new Map(
    known.map(({ blockId, title, datastoreName: sourceApp }) => [
      blockId,
      { sourceHandle: `B${blockId}`, blockId, title, sourceType: "block", sourceApp },
    ]),
  );
  return { text, citationMap: buildCitationMap([...sources.values()]) };
}
