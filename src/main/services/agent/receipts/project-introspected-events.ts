/*
 * Turns the answers of the two event actions into what a model gets: a few structured numbers and
 * a text with one line per event. Each projection first parses the unknown result with a schema of
 * its own and gives undefined where it doesn't fit. The untouched result travels along in _meta.
 */
import { z } from "zod";
import { QueryEventDtoSchema } from "../../event-store/event-records.ts";
import { type HasTool, readOnBy, tellPart } from "../../vault-query/reading/tell-part.ts";
import type { ProjectedToolResult } from "../../vault-query/tool-results/projected-tool-result.ts";
import { errorTypeOfEvent } from "./error-type-of-event.ts";
import { joinReport } from "./join-report.ts";
import { renderEventLine } from "./render-event-line.ts";

const EventsSchema = z.array(QueryEventDtoSchema);
/**
 * Forgiving about the operation and the summary, which fall back to defaults when malformed. The
 * events get a default only when absent: a single malformed event fails the parse, and there is no
 * projection.
 */
const IntrospectedRunSchema = z.object({
  operation: z
    .object({
      correlation: z.string().catch(""),
      status: z.string().catch("unknown"),
      event_count: z.number().optional().catch(undefined),
    })
    .nullable()
    .catch(null),
  events: EventsSchema.default([]),
  summary: z.string().catch(""),
});
const IntrospectedEventsSchema = z.object({
  events: EventsSchema,
  totalCount: z.int(),
  hasMore: z.boolean().default(false),
});

export function projectIntrospectRunResult(result: unknown): ProjectedToolResult | undefined {
  const { data: run } = IntrospectedRunSchema.safeParse(result);
  if (!run) return undefined;
  const { events, summary } = run;
  const { correlation: runId, status, event_count } = run.operation ?? { correlation: "", status: "unknown" };
  // errorTypeOfEvent gives an empty string for events without an error; the filter drops those and
  // the set drops repeats. The three events of the test run leave "hitl-denied" and
  // "provider-error".
  const errorTypes = new Set(events.map(({ data }) => errorTypeOfEvent(data)).filter(Boolean));
  return {
    structuredContent: {
      run_id: runId,
      events_count: events.length,
      runs_count: 1,
      step_count: event_count ?? events.length,
      error_types_seen: [...errorTypes].sort(),
    },
    text: joinReport(
      summary || `Run ${runId} ${status} (${events.length} events)`,
      events.map(renderEventLine),
    ),
    _meta: { canonicalResult: result, projectionVersion: "agent-introspect-run.v1" },
  };
}

export function projectIntrospectQueryResult(
  result: unknown,
  hasTool: HasTool,
): ProjectedToolResult | undefined {
  const { data: page } = IntrospectedEventsSchema.safeParse(result);
  if (!page) return undefined;
  const { events, hasMore: goesOn } = page;
  const byType = Map.groupBy(events, ({ type }) => type);
  // Worded relative to the last request, since the result doesn't hold its offset: after a page of
  // 50 events, it says "an offset higher by 50".
  const readsOn = readOnBy(hasTool, "agent.introspect.query", `an offset higher by ${events.length}`);
  const report = joinReport(`${events.length} event(s) matched.`, events.map(renderEventLine));
  return {
    structuredContent: {
      events_count: events.length,
      by_type: Object.fromEntries([...byType].map(([type, { length }]) => [type, length])),
    },
    text: tellPart(report, { goesOn, readsOn }),
    _meta: { canonicalResult: result, projectionVersion: "agent-introspect-query.v1" },
  };
}
