import { z } from "zod";
import { listCitedHandles } from "../../../../../../shared/agent/citations.ts";
import type { MessageIR } from "../../../../../../shared/agent/message-ir.ts";
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { messageOf } from "../../../../libs/message-of.ts";
import { buildCitationMap, CitationSourceSchema } from "../../../vault-query/citations/citation-map.ts";
import { citationMapBlockIds } from "../../../vault-query/citations/citation-map-block-ids.ts";
import { omitRawBytes } from "../../events/omit-raw-bytes.ts";
import type { StepSources } from "../../memory/journal/agent-step.ts";
import type { AgentMessage } from "../../memory/messages/agent-message.ts";
import { derivePromptProjectionSidecar } from "../../memory/messages/derive-prompt-projection-sidecar.ts";
import { attemptStage } from "./attempt-stage.ts";
import { placeSources } from "./place-sources.ts";

export interface AnswerToAnnotate {
  readonly executionId: string;
  readonly threadId: string;
  readonly text: string;
  readonly steps: readonly StepSources[];
  /** As the log calls it. */
  readonly name: "assistant message" | "external assistant message";
}

const NAMES_BLOCKS = /block[:/]\d|\bB\d/;
/** As data, `"documentId":3` and `"handle":"B3"`, and as text, "documentId 3" and "[B3]". */
const NUMBERED = /(?:\b(?:blockId|documentId)(?:":| )|"B|\[B)(\d+)\b/g;
const ShownSourcesSchema = z.object({ citationMap: z.record(z.string(), CitationSourceSchema) });

const logger = OTelLoggerFactory.getLogger("kestrune.services.agent.engine.ir");

/**
 * Finds the blocks that an answer points at and the sources that it cites. Without them it is still an answer. The vault
 * knows from which entries these are.
 */
export async function annotateAnswer(
  answer: AnswerToAnnotate,
  openVault: () => QueryConnection,
): Promise<Pick<AgentMessage, "ir" | "promptProjection">> {
  const { executionId, threadId, text, steps, name } = answer;
  let shownIds: ReadonlySet<string> = new Set();
  let ir: MessageIR | undefined;
  let unvalidatedMentionCount: number | undefined;
  try {
    const mentions = await import("../../memory/context/mentions/parse-markdown-to-ir.ts");
    if (NAMES_BLOCKS.test(text)) shownIds = findShownBlockIds(steps);
    ir = mentions.parseMarkdownToIR(text, shownIds);
    unvalidatedMentionCount = mentions.countUnvalidatedMentions(ir);
  } catch (error) {
    const message = `parseMarkdownToIR threw; persisting ${name} without IR`;
    logger.warn(message, { executionId, threadId, error: messageOf(error) });
  }
  try {
    const shown = [...findNumberedSources(text, shownIds), ...steps];
    const sidecar = derivePromptProjectionSidecar(shown, text, unvalidatedMentionCount);
    const place = async () => sidecar && placeSources(sidecar, text, openVault());
    const promptProjection =
      (await attemptStage(executionId, "Failed to name the sources", place)) ?? sidecar;
    return { ...(ir && { ir }), ...(promptProjection && { promptProjection }) };
  } catch (error) {
    const message = `derivePromptProjectionSidecar threw; persisting ${name} without sidecar`;
    logger.warn(message, { executionId, threadId, error: messageOf(error) });
    return ir ? { ir } : {};
  }
}

/** Of a document that it has read, a model cites the paragraphs by their numbers, as in "[B3]". */
function findNumberedSources(text: string, shownIds: ReadonlySet<string>): StepSources[] {
  const sources = listCitedHandles(text)
    .map((sourceHandle) => ({ sourceHandle, blockId: /^B(\d+)$/.exec(sourceHandle)?.[1] ?? "" }))
    .filter(({ blockId }) => shownIds.has(blockId));
  if (sources.length === 0) return [];
  return [{ modelResponse: { promptProjection: { citationMap: buildCitationMap(sources) } } }];
}

/** The sources that tools have shown, and whatever else they have called by its number: a hit also names its document. */
function findShownBlockIds(steps: AnswerToAnnotate["steps"]): ReadonlySet<string> {
  const ids = steps.flatMap(({ modelResponse, toolResults = [] }) => {
    const { data } = ShownSourcesSchema.safeParse(modelResponse.promptProjection);
    const numbered = [
      ...JSON.stringify(toolResults.map(({ result }) => omitRawBytes(result))).matchAll(NUMBERED),
    ];
    return [...(data ? citationMapBlockIds(data.citationMap) : []), ...numbered.map(([, id = ""]) => id)];
  });
  return new Set(ids);
}
