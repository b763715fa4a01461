/*
 * Reduces a run's events to what the judge prompt needs: the question, the final answer and the
 * outcome of each tool call. Texts are looked up under several keys, because events may name the
 * same thing differently. The answer comes from the best source that has one, so a stopped or
 * incomplete run can still be graded.
 */
import { AgentRunEventType } from "../../../../../shared/agent/agent-run-event-type.ts";
import type { QueryEventDto } from "../../event-store/event-records.ts";

export interface ToolOutcome {
  readonly name: string;
  /**
   * Set only where the event says true; a missing flag counts as not empty.
   */
  readonly empty: boolean;
  /**
   * Set unless the event says false, so a result without the flag counts as a success.
   */
  readonly success: boolean;
  readonly errorKind: string | null;
}

/** What a judge gets to see of a run. */
export interface RunEvidence {
  readonly question: string;
  readonly finalText: string;
  readonly tools: readonly ToolOutcome[];
}

type RunEvent = Pick<QueryEventDto, "type" | "data">;

/**
 * The order of the keys matters here and in the lists below: the first one present is used.
 */
const QUESTION_KEYS = ["kestrune.agent.prompt", "prompt", "input"];
const ANSWER_KEYS = ["final_text", "kestrune.agent.final_text", "finalText"];
const STOPPED_KEYS = ["partialText", "kestrune.aborted.partial_text"];
const MODEL_TEXT_KEYS = ["response_text", "text", "kestrune.model.text"];
const STOPPED_HERE = "(The user stopped the answer here.)";
const ERROR_KEYS = ["error.kind", "kestrune.tool.error_kind", "kestrune.tool.error_type"];

/** Takes a run's events in their order. */
export function gatherEvidence(events: readonly RunEvent[]): RunEvidence {
  // Events without a usable text drop out, so the first or last text is taken among those that
  // have one.
  const textsOf = (type: string, keys: readonly string[]) =>
    events.filter((event) => event.type === type).flatMap(({ data }) => findText(data, keys) ?? []);
  const answers = textsOf(AgentRunEventType.EXECUTION_COMPLETED, ANSWER_KEYS);
  // The note goes into the answer itself, so the judge can tell a broken-off text from a finished
  // one.
  const stopped = textsOf(AgentRunEventType.STREAM_ABORTED, STOPPED_KEYS).map(
    (text) => `${text}\n\n${STOPPED_HERE}`,
  );
  // A function, so the model calls are searched only if neither a final nor a partial text was
  // found.
  const modelTexts = () => textsOf(AgentRunEventType.MODEL_CALL, MODEL_TEXT_KEYS);
  return {
    question: textsOf(AgentRunEventType.EXECUTION_STARTED, QUESTION_KEYS)[0] ?? "",
    finalText: answers.at(-1) ?? stopped.at(-1) ?? modelTexts().at(-1) ?? "",
    tools: events.filter(({ type }) => type === AgentRunEventType.TOOL_RESULT).map(readOutcome),
  };
}

/** Only the first of the keys that has a value counts. */
function findText(data: RunEvent["data"], keys: readonly string[]): string | undefined {
  const value = keys
    .map((key) => data[key])
    .find((candidate) => candidate !== undefined && candidate !== null);
  // An empty text counts as none, which lets gatherEvidence go on to the next source.
  return typeof value === "string" && value !== "" ? value : undefined;
}

function readOutcome({ data }: RunEvent): ToolOutcome {
  const name = data["gen_ai.tool.name"] ?? "unknown";
  // Unlike findText, this passes over values that aren't strings and goes on to the next key.
  const errorKind = ERROR_KEYS.map((key) => data[key]).find((kind) => typeof kind === "string");
  return {
    name: String(name),
    empty: data["kestrune.tool.empty"] === true,
    success: data["kestrune.tool.success"] !== false,
    errorKind: (errorKind as string | undefined) ?? null,
  };
}
