/*
 * Divides a search tree between the full-text index and an SQL condition. planSearch splits the
 * tree, toExpression writes the indexed half for MATCH, and buildCondition covers the rest,
 * returning to the index by subquery wherever a whole subtree is indexed. isFullyIndexed decides
 * which way a subtree goes. A caller has to apply both halves of a plan, since either one alone
 * can let too much through.
 */
import { type RawBuilder, sql } from "kysely";
import { formsOf, isIndexed } from "../../../../../shared/search/search-term.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { quoteFtsText } from "../../../database/queries/quote-fts-text.ts";
import { allOf, anyOf, type MaybeCondition } from "../../data-grid/queries/ui-filters.ts";
import type { SearchTree } from "./search-tree.ts";
import { holdsTerm } from "./term-condition.ts";

/** How to find what a search looks for. */
export interface SearchPlan {
  /** What the index looks up. Without it, all texts have to be looked through. */
  readonly indexed?: SearchTree;
  /** What else a block of `block` has to be like, since the index doesn't know short words. */
  readonly condition?: MaybeCondition;
}

export function planSearch(db: QueryConnection, tree: SearchTree): SearchPlan {
  if (isFullyIndexed(tree)) return { indexed: tree };
  if (tree.kind === "all") {
    const indexed = tree.parts.filter(isFullyIndexed);
    const others = tree.parts.filter((part) => !isFullyIndexed(part)).map((part) => planSearch(db, part));
    // A partly indexed part still narrows the lookup by what the index knows of it. With A and B
    // indexed and C not, A AND (B NOT C) looks up A and B, and NOT C goes into the condition.
    const parts = [...indexed, ...others.flatMap((plan) => plan.indexed ?? [])];
    return {
      ...(parts.length > 0 && { indexed: parts.length === 1 ? parts[0]! : { kind: "all", parts } }),
      condition: allOf(others.map(({ condition }) => condition)),
    };
  }
  if (tree.kind === "without") {
    const plan = planSearch(db, tree.wanted);
    // The lookup covers the wanted side alone and so finds too much. The exclusion therefore has
    // to be a condition, even where the index knows the unwanted words.
    return { ...plan, condition: allOf([plan.condition, sql`NOT ${toCondition(db, tree.unwanted)}`]) };
  }
  // A choice with a short word in it can't be looked up by its indexed words alone: blocks that
  // hold just the short word would be lost.
  return { condition: toCondition(db, tree) };
}

/** For FTS5. */
export function toExpression(tree: SearchTree): string {
  switch (tree.kind) {
    case "term":
      return (tree.isInText ? "content : " : "") + group("OR", formsOf(tree.text).map(quoteFtsText));
    case "without":
      return group("NOT", [toExpression(tree.wanted), toExpression(tree.unwanted)]);
    default:
      return group(tree.kind === "all" ? "AND" : "OR", tree.parts.map(toExpression));
  }
}

function group(operator: string, parts: readonly string[]): string {
  // The parentheses keep the tree's grouping, whatever precedence FTS5 gives its operators.
  return parts.length === 1 ? parts[0]! : `(${parts.join(` ${operator} `)})`;
}

function isFullyIndexed(tree: SearchTree): boolean {
  switch (tree.kind) {
    case "term":
      // An empty search finds nothing, which the index knows.
      return tree.text === "" || isIndexed(tree.text);
    case "without":
      return isFullyIndexed(tree.wanted) && isFullyIndexed(tree.unwanted);
    default:
      return tree.parts.every(isFullyIndexed);
  }
}

function toCondition(db: QueryConnection, tree: SearchTree): RawBuilder<never> {
  return buildCondition(db, tree) as RawBuilder<never>;
}

function buildCondition(db: QueryConnection, tree: SearchTree): MaybeCondition {
  if (isFullyIndexed(tree)) {
    return sql`block._id IN (SELECT rowid FROM fts_block WHERE fts_block MATCH ${toExpression(tree)})`;
  }
  switch (tree.kind) {
    case "term":
      return holdsTerm(db, tree.text, tree.isInText);
    case "without":
      return allOf([buildCondition(db, tree.wanted), sql`NOT ${buildCondition(db, tree.unwanted)}`]);
    case "all":
      return allOf(tree.parts.map((part) => buildCondition(db, part)));
    default:
      return anyOf(tree.parts.map((part) => buildCondition(db, part)));
  }
}
