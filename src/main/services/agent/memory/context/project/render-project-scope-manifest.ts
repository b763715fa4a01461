/*
 * Puts a project's scope into words for the model: who set the boundary, how much is granted,
 * which sources are visible, and how to proceed within it. The renderer lays out the fixed lines
 * and takes the middle part from a helper, which in turn writes one line for each source. It loads
 * nothing and changes nothing, so the same manifest gives the same text.
 */
import type { ScopeManifestItem } from "../../../../../../../shared/projects/scope-preview.ts";
import { countOf } from "../../../../../libs/count-of.ts";
import { excerptOf } from "../../../../vault-query/shorten-content.ts";

export interface ProjectScopeManifest {
  readonly projectName: string;
  /** Who says what the run may read. */
  readonly authoritySource: string;
  /**
   * Shown in brackets after the authority; without it the brackets are left out too.
   */
  readonly lockSource?: string | undefined;
  /**
   * At 0 the model is told that it can read nothing, whatever the other fields say.
   */
  readonly resolvedDatastoreCount: number;
  readonly totalBlockCount: number;
  readonly searchBlockCount: number;
  /** Whether there are more sources than are listed. */
  readonly truncated: boolean;
  readonly sources: readonly ManifestSource[];
}

/**
 * The name of the datasource isn't written by itself; it reaches the text through the aliases.
 */
interface ManifestSource extends Pick<ScopeManifestItem, "datastoreId" | "datastoreName" | "datasourceName"> {
  readonly aliases: readonly string[];
}

/**
 * Bounds each quoted name, aliases included, so that one long name can't crowd out the rest.
 */
const NAME_LENGTH = 80;

export function renderProjectScopeManifestText(manifest: ProjectScopeManifest): string {
  const { projectName, authoritySource, lockSource, truncated } = manifest;
  // The closing advice depends on the list. If it is cut short, an unlisted source may still be
  // readable, and the model must not deny it; if it is complete, what isn't listed can't be
  // assumed.
  return [
    `Project scope manifest for "${projectName.trim() || "Current project"}"`,
    "",
    "This is boundary metadata for the current run, not source content and not a permission grant.",
    `Authority: ${authoritySource}${lockSource ? ` (${lockSource})` : ""}.`,
    "",
    ...describeGrants(manifest),
    "",
    "Safe action path:",
    "- Use `project.inspectBoundary` if the current scope boundary needs inspection.",
    "- Use `action.list` if available tools are uncertain.",
    "- Search the current project scope with `vault.search.lexical`, then hydrate only cited results.",
    truncated
      ? "- The visible source list is a sample; treat unlisted sources as unknown, not denied, until `project.inspectBoundary` or scoped search verifies the current boundary."
      : "- Do not assume access to datastores or sources not listed here.",
  ].join("\n");
}

function describeGrants(manifest: ProjectScopeManifest): string[] {
  const { resolvedDatastoreCount, totalBlockCount, searchBlockCount, truncated, sources } = manifest;
  // Comes before the counts, as a scope size of 0 with an empty list would leave the model to draw
  // the conclusion itself.
  if (resolvedDatastoreCount === 0) {
    return [
      "No datastore reads are currently granted for this project run.",
      "Do not imply access to vault data; explain the project boundary if the user asks for source material.",
    ];
  }
  const granted = countOf(resolvedDatastoreCount, "granted datastore");
  // With 1 source listed of 30 this is " (Showing 1 of 30 granted datastores)". It is part of the
  // heading, so it disappears with it when no source is listed.
  const sample = truncated ? ` (Showing ${sources.length} of ${granted})` : "";
  return [
    `Scope size: ${granted}, approximately ${countOf(totalBlockCount, "block")}.`,
    ...(searchBlockCount > 0
      ? [`Includes ${countOf(searchBlockCount, "materialized saved-search block")}.`]
      : []),
    ...(sources.length > 0 ? ["", `Visible granted sources${sample}:`, ...sources.map(describeSource)] : []),
  ];
}

function describeSource({ datastoreId, datastoreName, aliases }: ManifestSource): string {
  // Many names come from outside. None can end its quotation and go on as if it were ours.
  const quote = (name: string) => `"${excerptOf(name, NAME_LENGTH).replaceAll('"', "'")}"`;
  const others = aliases.length > 0 ? `, also known as ${aliases.map(quote).join(" or ")}` : "";
  // The id stands outside the quotation, so sources with equal or shortened names can still be
  // told apart.
  return `- ${quote(datastoreName)} (datastore ${datastoreId})${others}`;
}
