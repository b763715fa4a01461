/*
 * Works on drafts, the lists of rules that say what a project is to cover, without changing the
 * lists it is given. A rule is found by its target, which is its type and id together, and says
 * include or exclude. The choose functions clear the rules on a target before they add one, so
 * that a target does not gather contradicting rules. findChange compares a finished draft with the
 * saved rules, and listWidenings picks from the result what opens more.
 */
import type { UiDatastore } from "../../../../../shared/data-grid/ui-datastore.ts";
import type { ProposedScopeRule, ScopeRuleResponse } from "../../../../../shared/projects/scope-rule.ts";

type Source = Pick<UiDatastore, "_id" | "datasourceId">;
type Target = Pick<ProposedScopeRule, "ruleType" | "targetId">;

/** What a project is to cover: its rules as they would be. */
export type ScopeDraft = readonly ProposedScopeRule[];

/**
 * Removed rules are the saved ones, because they are deleted by their _id; added ones have none
 * yet.
 */
export interface ScopeChange {
  readonly added: ScopeDraft;
  readonly removed: readonly ScopeRuleResponse[];
}

const sourceTarget = ({ _id }: Pick<Source, "_id">): Target => ({
  ruleType: "datastore",
  targetId: String(_id),
});
const kindTarget = ({ datasourceId }: Pick<Source, "datasourceId">): Target => ({
  ruleType: "datasource",
  targetId: String(datasourceId),
});

const isOn = (target: Target) => (rule: Target) =>
  rule.ruleType === target.ruleType && rule.targetId === target.targetId;

/**
 * Undefined where the draft has no rule on the target, which is neither an inclusion nor an
 * exclusion.
 */
const actionOn = (draft: ScopeDraft, target: Target) => draft.find(isOn(target))?.action;

const without = (draft: ScopeDraft, ...targets: readonly Target[]): ScopeDraft =>
  draft.filter((rule) => !targets.some((target) => isOn(target)(rule)));

/** Whether all sources of its kind are covered, also those that come later. */
export const coversKind = (draft: ScopeDraft, kind: Pick<Source, "datasourceId">): boolean =>
  actionOn(draft, kindTarget(kind)) === "include";

/** An exclusion always wins. */
export function coversSource(draft: ScopeDraft, source: Source): boolean {
  // Either rule can include the source, but an exclusion on the source or on its kind is enough to
  // keep it out.
  const actions = [actionOn(draft, sourceTarget(source)), actionOn(draft, kindTarget(source))];
  return actions.includes("include") && !actions.includes("exclude");
}

/**
 * Adds a rule only where the others do not give the wished result. With kind 3 included, clearing
 * source 7 adds an exclusion for 7; ticking it again just drops that exclusion, as the kind covers
 * it.
 */
export function chooseSource(draft: ScopeDraft, source: Source, isChosen: boolean): ScopeDraft {
  const ofKind = actionOn(draft, kindTarget(source));
  // An excluded kind would overrule the inclusion of a single source, so that rule has to go too.
  const others = without(draft, sourceTarget(source), ...(ofKind === "exclude" ? [kindTarget(source)] : []));
  if (coversSource(others, source) === isChosen) return others;
  return [...others, { ...sourceTarget(source), action: isChosen ? "include" : "exclude" }];
}

/** The sources are all of the kind. */
export function chooseKind(draft: ScopeDraft, sources: readonly Source[], isChosen: boolean): ScopeDraft {
  const [first] = sources;
  if (!first) return draft;
  // Rules on single sources go as well, so choosing a kind also clears its exceptions. Clearing it
  // leaves no rule behind, not an exclusion.
  const others = without(draft, kindTarget(first), ...sources.map(sourceTarget));
  return isChosen ? [...others, { ...kindTarget(first), action: "include" }] : others;
}

/**
 * A search that is there already gives back the same draft, so nothing is listed twice.
 */
export const addSearch = (draft: ScopeDraft, search: ProposedScopeRule): ScopeDraft =>
  draft.some((rule) => isSameSearch(rule, search)) ? draft : [...draft, search];

/** Rules of earlier versions have other targets for the same words. */
export const isSameSearch = (one: ProposedScopeRule, other: ProposedScopeRule): boolean =>
  isOn(one)(other) || (one.ruleType === other.ruleType && one.metadata?.query === other.metadata?.query);

/**
 * Goes by the target, so a saved rule and a proposed one for the same thing are both matched,
 * whatever their action.
 */
export const removeRule = (draft: ScopeDraft, rule: ProposedScopeRule): ScopeDraft => without(draft, rule);

/**
 * Rules are not edited in place: if source 7 goes from include to exclude, the old rule is in
 * removed and the new one in added. Differences in metadata alone are no change.
 */
export function findChange(rules: readonly ScopeRuleResponse[], draft: ScopeDraft): ScopeChange {
  const isSame = (one: ProposedScopeRule, other: ProposedScopeRule) =>
    isOn(one)(other) && one.action === other.action;
  return {
    added: draft.filter((wanted) => !rules.some((rule) => isSame(rule, wanted))),
    removed: rules.filter((rule) => !draft.some((wanted) => isSame(rule, wanted))),
  };
}

/** What lets more be read than before, each as a rule that would do so. */
export function listWidenings(
  { added, removed }: ScopeChange,
  draft: ScopeDraft,
  sources: readonly Source[],
): ScopeDraft {
  // Dropping an exclusion opens something only if a source under it is covered by the draft.
  // Without an inclusion, the source stays out as before.
  const hasOpened = (rule: ScopeRuleResponse) =>
    sources.some(
      (source) =>
        [sourceTarget(source), kindTarget(source)].some((target) => isOn(target)(rule)) &&
        coversSource(draft, source),
    );
  // With kind 3 included and the exclusion of source 7 dropped, added is empty, yet 7 can now be
  // read. It is therefore listed as an inclusion of 7. Removed inclusions are left out, as they
  // take away.
  const opened = removed.filter((rule) => rule.action === "exclude" && hasOpened(rule));
  return [
    ...added.filter(({ action }) => action === "include"),
    ...opened.map(({ ruleType, targetId }) => ({ ruleType, targetId, action: "include" as const })),
  ];
}
