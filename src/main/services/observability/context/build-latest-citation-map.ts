/*
 * Reads the newest assistant message of a conversation and reports the sources that are stored
 * with it. The stored JSON is parsed, passed through the public projection and then copied field
 * by field into the result. Each step that fails gives undefined, with a log entry where something
 * threw, and no step goes on to look at an older message.
 */
import type Database from "better-sqlite3";
import type { ThreadCitationMap } from "../../../../../shared/observability/thread-citation-map.ts";
import { isRecord, type PlainRecord } from "../../../../../shared/values.ts";
import { messageOf } from "../../../libs/message-of.ts";
import {
  type CitationSidecar,
  type CitationSidecarInput,
  projectCitationSidecarPublic,
} from "../../vault-query/citations/citation-sidecar.ts";
import type { MetricsDatabases } from "../metrics/metrics-databases.ts";
import { onlyPresent } from "./read-fields.ts";

interface AnswerRow {
  readonly id: string;
  readonly created_at: string;
  readonly prompt_projection: string | null;
}

/**
 * The id decides between answers of the same time, so the choice does not change from call to
 * call.
 */
const LATEST_ANSWER = `
  SELECT id, created_at, prompt_projection FROM agent_messages
  WHERE thread_id = ? AND role = 'assistant' ORDER BY created_at DESC, id DESC LIMIT 1`;

/**
 * The projection's input includes a validation, and these empty findings fill that place. They do
 * not reach the result, because describeSources takes only the version and the map.
 */
const NOTHING_TO_REPORT: CitationSidecarInput["validation"] = {
  valid: true,
  citedHandles: [],
  unknownHandles: [],
  uncitedSources: [],
  duplicateCitations: [],
  malformedCitations: [],
};

/** What the latest answer cites. An earlier answer never stands in for it. */
export function buildLatestCitationMap(
  { logger }: Pick<MetricsDatabases, "logger">,
  db: Database.Database,
  threadId: string,
): ThreadCitationMap | undefined {
  let answer: AnswerRow | undefined;
  try {
    answer = db.prepare<string, AnswerRow>(LATEST_ANSWER).get(threadId);
  } catch (error) {
    logger.warn("Citation-map query failed", { threadId, error: messageOf(error) });
  }
  // An answer without a stored projection ends the search here, even if an earlier one has
  // sources.
  if (!answer?.prompt_projection) return undefined;
  const { id: messageId, created_at: capturedAt } = answer;
  let sidecar: unknown;
  try {
    sidecar = JSON.parse(answer.prompt_projection);
  } catch {
    logger.debug("Citation-map sidecar JSON parse failed", { threadId, messageId });
  }
  // Valid JSON can still be a list or a plain value, and "[]" stops here.
  if (!isRecord(sidecar)) return undefined;
  // One source that cannot be projected costs the whole map: {"S1":{}} throws and gives undefined,
  // not a map without S1.
  try {
    return { messageId, capturedAt, ...describeSources(projectPublic(sidecar)) };
  } catch (error) {
    logger.debug("Citation-map projection failed", { threadId, messageId, error: messageOf(error) });
    return undefined;
  }
}

/**
 * A missing map counts as empty, so a stored "{}" gives a result with no entries and not
 * undefined.
 */
function projectPublic({ projectionVersion, citationMap }: PlainRecord): CitationSidecar {
  return projectCitationSidecarPublic({
    ...onlyPresent({ projectionVersion }),
    citationMap: citationMap ?? {},
    validation: NOTHING_TO_REPORT,
  } as CitationSidecarInput);
}

function describeSources({
  projectionVersion,
  citationMap,
}: CitationSidecar): Pick<ThreadCitationMap, "projectionVersion" | "entries"> {
  const entries = Object.entries(citationMap).map(([handle, source]) => {
    // The fields are picked by name, so anything else that a source holds stays out of the result.
    // Optional ones are left out when they have no value, but a rank of 0 is kept.
    const { sourceHandle, blockId, uri, title, sourceType, sourceApp, date, rank } = source;
    const details = onlyPresent({ title, sourceType, sourceApp, date, rank });
    return [handle, { sourceHandle, blockId, uri, ...details }];
  });
  return { ...onlyPresent({ projectionVersion }), entries: Object.fromEntries(entries) };
}
