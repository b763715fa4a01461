/*
 * Turns a stored citation into a low-priority artifact that sits after the answer of its
 * execution. A citation with a url gets one action that opens it, and one without gets the
 * activity actions of the execution instead.
 */
import type {
  ThreadArtifact,
  ThreadArtifactAction,
} from "../../../../../../../shared/agent/thread-artifact.ts";
import type { CitationRecord } from "../../../jobs/run-artifacts.ts";
import { activityActions } from "../activity-actions.ts";
import { truncateSummary } from "../previews/truncate-summary.ts";
import { toIsoTime } from "../to-iso-time.ts";

export function projectCitation(record: CitationRecord): ThreadArtifact {
  const { id, threadId, jobId = null, executionId, sourceType, title } = record;
  const { url = null, filename = null, mimeType = null } = record;
  // The fallback uses ||, so an empty url or filename also gives way to the fixed words. The
  // actions below look at url alone, so a document that has one still gets the link.
  const place = sourceType === "url" ? url || "URL source" : filename || "Document source";
  return {
    id: `citation:${id}`,
    threadId,
    kind: "citation",
    severity: "info",
    status: "completed",
    title,
    summary: truncateSummary(place),
    occurredAt: toIsoTime(record.timestamp),
    anchor: { type: "execution", position: "execution-after-assistant", executionId },
    source: { kind: "citation", id, jobId, executionId, activityRef: executionId },
    actions: url ? [openSource(id, url)] : activityActions(executionId),
    details: { sourceType, url, filename, mimeType },
    display: { priority: "low", defaultExpanded: false },
  };
}

/**
 * The link id builds on the bare citation id, so citation "c1" gives "c1:open-link" without the
 * "citation:" prefix of its artifact.
 */
const openSource = (id: string, url: string): ThreadArtifactAction => ({
  id: `${id}:open-link`,
  kind: "open_link",
  label: "Open source",
  payload: { url },
});
