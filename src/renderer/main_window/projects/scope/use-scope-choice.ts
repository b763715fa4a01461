import { useState } from "react";
import { toSavedSearch } from "./saved-search.ts";
import { addSearch, type ScopeDraft } from "./scope-draft.ts";

/** What somebody is choosing for a project. */
export interface ScopeChoice {
  readonly rules: ScopeDraft;
  readonly choose: (rules: ScopeDraft) => void;
  /** Words in the field for searches. */
  readonly typed: string;
  readonly type: (typed: string) => void;
  /** The rules with what is typed: who goes on without adding it means it too. */
  readonly wanted: ScopeDraft;
}

export function useScopeChoice(initial: ScopeDraft): ScopeChoice {
  const [rules, choose] = useState(initial);
  const [typed, type] = useState("");
  const search = toSavedSearch(typed);
  return { rules, choose, typed, type, wanted: search ? addSearch(rules, search) : rules };
}
