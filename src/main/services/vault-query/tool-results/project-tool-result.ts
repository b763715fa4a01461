/*
 * Chooses by action id how an answer is turned into what a model reads. The id is looked up in a
 * table built once when the module loads, and the projector found there gets the raw result. Where
 * there is no entry, or the projector returns nothing, the next candidate is tried in a fixed
 * order. Several actions may share one projector, as those do whose answers just need escaping.
 */
import { projectWorkspaceFile } from "../../agent/attachments/actions/project-workspace-file.ts";
import {
  projectIntrospectQueryResult,
  projectIntrospectRunResult,
} from "../../agent/receipts/project-introspected-events.ts";
import { projectInvocationResult } from "../../agent/receipts/project-invocation-result.ts";
import { projectResolvedBytes } from "../../agent/receipts/project-resolved-bytes.ts";
import { projectRunReceiptResult } from "../../agent/receipts/project-run-receipt-result.ts";
import { projectWorkspaceHistory } from "../../agent/workspace/history/project-workspace-history.ts";
import { projectBlockDetails } from "./project-block-details.ts";
import { projectCollection } from "./project-collection.ts";
import { projectAggregateDimension, projectAggregateTemporal, projectQueryCount } from "./project-counts.ts";
import { projectDocumentBlocks } from "./project-document-blocks.ts";
import { projectEnvelopeStrip } from "./project-envelope-strip.ts";
import { projectEscapedResult } from "./project-escaped-result.ts";
import { projectGetDocument } from "./project-get-document.ts";
import { projectHydrateContent } from "./project-hydrate-content.ts";
import { projectBlockHierarchy, projectHydrateContext } from "./project-surroundings.ts";
import { projectVaultHitsForAgent } from "./project-vault-hits-for-agent.ts";
import type { ProjectedToolResult } from "./projected-tool-result.ts";

/**
 * Undefined means that the result doesn't have the expected shape, and it is no error. A page for
 * `vault.getDocument` without a `rootId` gives that, for example. Nothing here catches what a
 * projector throws, so an unfit result has to be answered with undefined. A projector that needs a
 * further fixed argument is wrapped, as the two entries for resolved bytes are.
 */
type Projector = (result: unknown) => ProjectedToolResult | undefined;

/** The actions whose answers have a form of their own. */
const PROJECTORS: ReadonlyMap<string, Projector> = new Map([
  ["vault.getDocument", projectGetDocument],
  ["vault.query.count", projectQueryCount],
  ["vault.aggregate.temporal", projectAggregateTemporal],
  ["vault.aggregate.dimension", projectAggregateDimension],
  ["block.hydrate.content", projectHydrateContent],
  ["block.hydrate.context", projectHydrateContext],
  ["vault.refineSearch", projectEscapedResult],
  ["navigation.blockDetails", projectBlockDetails],
  ["navigation.blockHierarchy", projectBlockHierarchy],
  ["navigation.getBlockContext", projectEscapedResult],
  ["collection.resolve", projectCollection],
  ["project.listDocumentBlocks", projectDocumentBlocks],
  ["datastore.list", projectEscapedResult],
  ["datastore.diffPage", projectEscapedResult],
  ["agent.introspect.run", projectIntrospectRunResult],
  ["agent.introspect.query", projectIntrospectQueryResult],
  ["agent.introspect.run.receipt", projectRunReceiptResult],
  ["agent.introspect.invocation", projectInvocationResult],
  ["block.resolveFile", (result) => projectResolvedBytes(result, "filesystem")],
  ["fs.workspace.read", projectWorkspaceFile],
  ["fs.workspace.history", projectWorkspaceHistory],
  ["resource.resolveBytes", (result) => projectResolvedBytes(result, "resource")],
]);

/**
 * What a model may read of an action's answer. Whoever hands answers to models, inside the application or outside, asks
 * here first, and renders the answer itself where there is nothing.
 */
export function projectToolResult(actionId: string, result: unknown): ProjectedToolResult | undefined {
  // An action's own form comes first and wins. Just null or undefined moves on to the next
  // candidate, so a projection whose text is empty still counts as an answer.
  return (
    PROJECTORS.get(actionId)?.(result) ??
    projectVaultHitsForAgent(actionId, result) ??
    projectEnvelopeStrip(actionId, result)
  );
}
