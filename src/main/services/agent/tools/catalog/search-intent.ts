import { tokenizeToolQuery } from "./tokenize-tool-query.ts";
import type { ToolCatalogEntry } from "./tool-catalog-entry.ts";

const toTokens = (words: string): ReadonlySet<string> => new Set(tokenizeToolQuery(words));

const CREATE = toTokens("create add backup new make begin generate register setup start");
const REFINE = toTokens("refine narrow filter within among subset");
const FETCH_BY_ID = toTokens("id uid guid identifier");
const MUTATION = toTokens(
  "archive attach cancel change clear compress copy delete detach disable drop edit enable erase execute export import insert launch link mark merge modify move open overwrite pause pin promote prune purge put reclaim remove rename reparse replace reprocess reset restore resume retry revert rewind run save schedule send set stop store sync trigger undo unlink update upload write zip",
);

const REFINE_OR_CREATE_PENALTY = 6;
const FETCH_BY_ID_PENALTY = 3;

/** What a search for a tool is after, as far as its words tell. */
export class SearchIntent {
  readonly #wants: (tokens: ReadonlySet<string>) => boolean;
  /** Whether something is to be changed. */
  readonly isMutation: boolean;

  constructor(queryTokens: readonly string[]) {
    this.#wants = (tokens) => queryTokens.some((token) => tokens.has(token));
    this.isMutation = this.#wants(MUTATION) || this.#wants(CREATE);
  }

  /** What to take off a tool that does something special nobody has asked for. */
  penaltyFor({ actionId, providerName }: ToolCatalogEntry): number {
    const names = [actionId.toLowerCase(), providerName.toLowerCase()];
    const has = (...parts: readonly string[]) =>
      names.some((name) => parts.some((part) => name.includes(part)));
    if (has("refine") && !this.#wants(REFINE)) return REFINE_OR_CREATE_PENALTY;
    if (has(".create", "_create") && !this.#wants(CREATE)) return REFINE_OR_CREATE_PENALTY;
    return has(".get.byids", "_get_byids") && !this.#wants(FETCH_BY_ID) ? FETCH_BY_ID_PENALTY : 0;
  }

  /** A tool that changes something is a poor answer to whoever only wants to know. */
  fits({ sideEffectClass }: ToolCatalogEntry): boolean {
    return this.isMutation || sideEffectClass === "read";
  }
}
