/*
 * Assembles the list of actions that query a vault, each made by its own factory from the same
 * shared parts. Searching, filtering, counting, reading, aggregating and citing are there in every
 * case. The two actions about reparsing depend on what the caller hands in, so the length of the
 * list varies between ten and twelve.
 */
import type { ActionDefinition } from "../action-registry/action-definition.ts";
import {
  createAggregateDimensionAction,
  createAggregateTemporalAction,
} from "./aggregates/create-aggregate-actions.ts";
import { createGetDocumentAction } from "./documents/create-get-document-action.ts";
import { createQueryCountAction } from "./filtering/create-query-count-action.ts";
import { createQueryFilterAction } from "./filtering/create-query-filter-action.ts";
import {
  createLexicalSearchAction,
  type LexicalSearchParts,
} from "./lexical/create-lexical-search-action.ts";
import { createCiteAction } from "./lookup/create-cite-action.ts";
import { createGetByIdsAction } from "./lookup/create-get-by-ids-action.ts";
import { createGetByUriAction } from "./lookup/create-get-by-uri-action.ts";
import { createRefineSearchAction } from "./refinement/create-refine-search-action.ts";
import { createReparseBlocksAction } from "./reparse/create-reparse-blocks-action.ts";
import {
  createRevertReparseAction,
  type RevertReparseHandler,
} from "./reparse/create-revert-reparse-action.ts";
import type { ReparseDispatcher } from "./reparse/reparse-dispatcher.ts";

export interface VaultActionsOptions extends LexicalSearchParts {
  /** Without it, nothing can be parsed anew. */
  readonly reparseDispatcher?: ReparseDispatcher | undefined;
  /**
   * Without it, the action that reverts a reparse is left out. This doesn't depend on the
   * dispatcher: either can be given alone.
   */
  readonly revertReparseHandler?: RevertReparseHandler | undefined;
}

/** What agents, AI programs outside and the window can ask of a vault. */
export function createVaultActions(options: VaultActionsOptions): ActionDefinition[] {
  // Takes the two optional members out, so that the shared parts don't carry them into the other
  // actions. Only the reparse action gets the dispatcher, and the revert action gets nothing but
  // its handler.
  const { reparseDispatcher: dispatcher, revertReparseHandler: handler, ...parts } = options;
  return [
    createRefineSearchAction(parts),
    createQueryFilterAction(parts),
    createQueryCountAction(parts),
    createGetByIdsAction(parts),
    createGetByUriAction(parts),
    createGetDocumentAction(parts),
    createLexicalSearchAction(parts),
    createAggregateTemporalAction(parts),
    createAggregateDimensionAction(parts),
    createCiteAction(parts),
    ...(dispatcher ? [createReparseBlocksAction({ ...parts, dispatcher })] : []),
    ...(handler ? [createRevertReparseAction({ handler })] : []),
  ];
}
