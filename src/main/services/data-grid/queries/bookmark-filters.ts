/*
 * Turns filters on bookmark fields, which have no columns of their own, into SQL over the block's
 * metadata and the link_preview table. BUILDERS both defines which fields these are and picks the
 * function for each. The conditions are then confined to bookmarks, except the one for a missing
 * address. Where an operator yields no condition, undefined is handed through instead of being
 * wrapped into broken SQL.
 */
import { type RawBuilder, sql } from "kysely";
import { DEAD_LINK_PREVIEW_STATUSES } from "../../../../../shared/data-grid/ui-block.ts";
import type { UiFilter } from "../../../../../shared/data-grid/ui-records.ts";
import { BOOKMARK_CONDITION } from "../../../database/vault/schema/vault-indexes.ts";
import { buildExpressionCondition, buildStatusListCondition, type MaybeCondition } from "./ui-filters.ts";

/** Null for whatever is no bookmark. */
const BOOKMARK_URL = sql<string | null>`CASE WHEN json_valid(block.metadata) AND (
    json_extract(block.metadata, '$.entity.type') = 'Bookmark'
      AND coalesce(json_extract(block.metadata, '$.entity.subtype'), 'chromium') = 'chromium'
    OR json_extract(block.metadata, '$.shape[0]') = 'list'
      AND json_extract(block.metadata, '$.shape[1]') = 'item'
      AND json_extract(block.metadata, '$.shape[2]') = 'bookmark')
  THEN coalesce(
    json_extract(block.metadata, '$.entity.properties.url'), json_extract(block.metadata, '$.original.url'))
  END`;

const BUILDERS: Readonly<Record<string, (filter: UiFilter) => MaybeCondition>> = {
  bookmarkUrl: buildUrlCondition,
  linkPreviewStatus: buildStatusCondition,
  linkPreviewFetchedAt: (filter) =>
    ofPreviewed(buildExpressionCondition(latestPreview("fetched_at"), filter)),
  linkPreviewExpiresAt: (filter) =>
    ofPreviewed(buildExpressionCondition(latestPreview("expires_at"), filter)),
  // A yes-or-no question, rewritten as a list of statuses so that the status builder can answer
  // it.
  deadBookmarkPreview: (filter) => buildStatusCondition(toStatusFilter(filter)),
};

export function isBookmarkField(field: string): boolean {
  // Own keys only, so that a field called "constructor" isn't taken for a bookmark field.
  return Object.hasOwn(BUILDERS, field);
}

export function buildBookmarkCondition(filter: UiFilter): MaybeCondition {
  return BUILDERS[filter.field]?.(filter);
}

/** Everything but a bookmark has no address either. */
export function passesOnlyBookmarks({ field, operator }: UiFilter): boolean {
  return isBookmarkField(field) && !(field === "bookmarkUrl" && operator === "isNull");
}

function buildUrlCondition(filter: UiFilter): MaybeCondition {
  const condition = buildExpressionCondition(BOOKMARK_URL, filter);
  // The address is null for everything that is no bookmark, so "isNull" has to match those blocks
  // too; confining it to bookmarks would lose them.
  return passesOnlyBookmarks(filter) ? ofBookmarks(condition) : condition;
}

function buildStatusCondition(filter: UiFilter): MaybeCondition {
  return ofPreviewed(buildStatusListCondition(latestPreview("status"), filter));
}

function ofPreviewed(condition: MaybeCondition): MaybeCondition {
  // Without an address the preview lookup finds no row and gives null, just as for an address that
  // has no preview yet. The check keeps bookmarks without an address from passing as the latter.
  return condition && ofBookmarks(sql`${BOOKMARK_URL} IS NOT NULL AND ${condition}`);
}

// SQLite uses the index of the bookmarks only where the query repeats its condition.
function ofBookmarks(condition: MaybeCondition): MaybeCondition {
  return condition && sql`${sql.raw(BOOKMARK_CONDITION)} AND ${condition}`;
}

/**
 * Several rows may match, by either form of the address: the one updated last counts. Null if
 * there is none.
 */
function latestPreview(column: string): RawBuilder<unknown> {
  return sql`(SELECT ${sql.ref(column)} FROM link_preview
    WHERE source_url = ${BOOKMARK_URL} OR normalized_url = ${BOOKMARK_URL} ORDER BY updated_at DESC LIMIT 1)`;
}

/** Asks for the dead previews or for the others; a question that is neither gets no operator that exists. */
function toStatusFilter({ field, operator, value }: UiFilter): UiFilter {
  const isAboutLiving = value === false && (operator === "eq" || operator === "neq");
  // Two negations cancel out: "neq false" gives true !== true, so "in" the dead statuses, the same
  // as "eq true". "eq false" gives false !== true, so "nin".
  const isNegated = (operator === "neq" || operator === "nin") !== isAboutLiving;
  const isMembership = ["eq", "neq", "in", "nin"].includes(operator);
  if (isMembership) return { field, operator: isNegated ? "nin" : "in", value: DEAD_LINK_PREVIEW_STATUSES };
  return { field, operator: operator === "isNotNull" ? operator : "" };
}
