/*
 * Reads from the vault what a scan has found, as one page with the counts of all groups. Every
 * query joins a finding to the provenance of its path, where the ignored mark is kept, so rows and
 * counts agree on what is ignored: such a finding leaves the group of its state.
 */
import {
  type DiscoveryReport,
  FINDING_GROUPS,
  type FindingGroup,
  type ReportedFinding,
} from "../../../../../shared/source-discovery/discovery-report.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";

export interface ReportRequest {
  readonly group?: FindingGroup | undefined;
  /** From 1. */
  readonly page?: number | undefined;
  readonly pageSize?: number | undefined;
}

const DEFAULT_PAGE_SIZE = 100;
const MAX_PAGE_SIZE = 500;

// The mark belongs to the file, so that it holds in the report of every scan.
const FINDINGS = `
  discovery_finding AS finding LEFT JOIN discovery_provenance AS source ON source.source_path = finding.source_path`;
const IS_IGNORED = "source.ignored_at_ms IS NOT NULL";
const REPORTED = `SELECT finding.*, ${IS_IGNORED} AS ignored FROM ${FINDINGS}`;

export function readReport(
  vault: QueryConnection,
  scanId: number,
  { group, page = 1, pageSize = DEFAULT_PAGE_SIZE }: ReportRequest,
): DiscoveryReport {
  const counts = computeCounts(vault, scanId);
  // Without a group, ignored findings are left out here just as in the rows.
  const total = group ? counts[group] : counts.new + counts.update + counts.unchanged + counts.choose;
  const limit = Math.min(Math.max(pageSize, 1), MAX_PAGE_SIZE);
  // Page 3 at a size of 1000 gives a limit of 500 and an offset of 1000; page 0 is read as page 1.
  const offset = (Math.max(page, 1) - 1) * limit;
  // A null group compares the state with itself and so lets every state through.
  const isOfGroup =
    group === "ignored" ? IS_IGNORED : `NOT (${IS_IGNORED}) AND state = ifnull(@group, state)`;
  const findings = vault.all<ReportedFinding>(
    `${REPORTED} WHERE scan_id = @scanId AND ${isOfGroup} ORDER BY finding._id LIMIT @limit OFFSET @offset`,
    { scanId, limit, offset, ...(group !== "ignored" && { group: group ?? null }) },
  );
  return { findings, total, counts };
}

export function computeCounts(vault: QueryConnection, scanId: number): DiscoveryReport["counts"] {
  const rows = vault.all<{ name: string; count: number }>(
    `SELECT iif(${IS_IGNORED}, 'ignored', state) AS name, COUNT(*) AS count
     FROM ${FINDINGS} WHERE scan_id = ? GROUP BY name`,
    scanId,
  );
  // GROUP BY yields no row for an empty group, hence the 0.
  const countOf = (group: FindingGroup) => rows.find(({ name }) => name === group)?.count ?? 0;
  return Object.fromEntries(
    FINDING_GROUPS.map((group) => [group, countOf(group)]),
  ) as DiscoveryReport["counts"];
}

/** Those of the ids that the scan has found: another one may mean other files by them. */
export const readFindings = (
  vault: QueryConnection,
  scanId: number,
  ids: readonly number[],
): ReportedFinding[] =>
  vault.all(
    `${REPORTED} WHERE scan_id = ? AND finding._id IN (SELECT value FROM json_each(?)) ORDER BY finding._id`,
    scanId,
    JSON.stringify(ids),
  );
