/*
 * Checks the functions that build a draft of scope rules, put it into words and compare it with
 * stored rules. Drafts grow step by step through `chooseKind`, `chooseSource` and `addSearch`.
 * Several are used again as the start of later cases, which counts on these functions leaving
 * their input as it was.
 */
import { expect, it } from "vitest";
import type { ScopeRuleResponse } from "../../../../../shared/projects/scope-rule.ts";
import { describeScope } from "./describe-scope.ts";
import { toSavedSearch } from "./saved-search.ts";
import {
  addSearch,
  chooseKind,
  chooseSource,
  coversSource,
  findChange,
  listWidenings,
  type ScopeDraft,
} from "./scope-draft.ts";

/**
 * The three chats share data source 20 and differ in their own ids, so a rule can aim at the whole
 * kind with "20" or at Work alone with "3".
 */
const letters = { _id: 1, name: "Letters", datasourceId: 10, datasourceName: "mbox" } as const;
const talks = { _id: 2, name: "Talks", datasourceId: 20, datasourceName: "chatgpt" } as const;
const work = { _id: 3, name: "Work", datasourceId: 20, datasourceName: "chatgpt" } as const;
const plans = { _id: 4, name: "Plans", datasourceId: 20, datasourceName: "chatgpt" } as const;
const sources = [letters, talks, work, plans];
const chats = [talks, work, plans];

/**
 * Gives a draft the shape of stored rules, with ids counted from 1, so that `findChange` has
 * something to compare a later draft with.
 */
const toRules = (draft: ScopeDraft): ScopeRuleResponse[] =>
  draft.map((rule, index) => ({
    _id: index + 1,
    projectId: 7,
    priority: 0,
    createdAt: 0,
    metadata: null,
    ...(rule as Pick<ScopeRuleResponse, "ruleType" | "action" | "targetId">),
  }));

it("says in plain words what is chosen", () => {
  expect(describeScope([], sources)).toBe("");
  const allChats = chooseKind([], chats, true);
  expect(describeScope(allChats, sources)).toBe("all ChatGPT conversations");
  const mostChats = chooseSource(allChats, work, false);
  expect(describeScope(addSearch(mostChats, toSavedSearch("harbour")!), sources)).toBe(
    "all ChatGPT conversations except “Work”, and whatever mentions “harbour”",
  );
  // Letters is chosen after the chats but named before them, so the words don't follow the order
  // of choosing.
  const others = chooseSource(mostChats, letters, true);
  const searches = ["harbour", '"old port"'].map((text) => toSavedSearch(text)!);
  expect(describeScope(searches.reduce(addSearch, others), sources)).toBe(
    "“Letters”, all ChatGPT conversations except “Work”, and whatever mentions “harbour” or “old port”",
  );
});

it("covers a source by itself or with its kind, and leaves no rule that means nothing", () => {
  const isCovered = (draft: ScopeDraft) => chats.map((source) => coversSource(draft, source));
  const withoutWork = chooseSource(chooseKind([], chats, true), work, false);
  // In the order of `chats`: the include of the kind covers all three, and the exclude of Work
  // takes the middle one out.
  expect(isCovered(withoutWork)).toEqual([true, false, true]);
  // Choosing Work again removes its exclude instead of adding an include, so the draft equals that
  // of the plain kind. Letting go of the kind takes the exclude along.
  expect(chooseSource(withoutWork, work, true)).toEqual(chooseKind([], chats, true));
  expect(chooseKind(withoutWork, chats, false)).toEqual([]);
  expect(chooseSource(chooseSource([], work, true), work, false)).toEqual([]);
  // Somebody else has closed the whole kind.
  const closed: ScopeDraft = [{ ruleType: "datasource", action: "exclude", targetId: "20" }];
  // The include of a single source outweighs the exclude of its kind, but for that source alone.
  expect(isCovered(chooseSource(closed, work, true))).toEqual([false, true, false]);
});

it("tells which changes let more be read", () => {
  const rules = toRules(chooseSource(chooseKind([], chats, true), work, false));
  const listOpened = (draft: ScopeDraft) =>
    listWidenings(findChange(rules, draft), draft, sources).map(({ ruleType, targetId }) => [
      ruleType,
      targetId,
    ]);
  // Work gets no rule of its own here, it only loses its exclude, and is still listed next to the
  // newly added Letters.
  expect(listOpened(chooseSource(chooseSource(rules, work, true), letters, true))).toEqual([
    ["datastore", "1"],
    ["datastore", "3"],
  ]);
  // What kept a source out goes with the rest.
  expect(listOpened([])).toEqual([]);
  // One more exclude only narrows what is read, so there is nothing to list.
  expect(listOpened(chooseSource(rules, plans, false))).toEqual([]);
});
