/*
 * Puts the rules of a project into an English phrase. describeScope sorts the sources into those
 * chosen singly, kinds taken as a whole with their exceptions, and searches, then joins the
 * pieces. It goes through the sources and looks up rules for them, so a rule whose source or kind
 * is not among the sources is not mentioned. The phrase starts in lower case, and beginSentence
 * fits it for the start of a sentence.
 */
import type { UiDatastore } from "../../../../../shared/data-grid/ui-datastore.ts";
import type { ProposedScopeRule } from "../../../../../shared/projects/scope-rule.ts";
import { countOf } from "../../formats/numbers.ts";
import { nameAllOf } from "./name-all-of.ts";

type NamedSource = Pick<UiDatastore, "_id" | "name" | "datasourceId" | "datasourceName">;

/**
 * Applies to the singly chosen sources and to the exceptions of each kind separately.
 */
const MOST_NAMES = 4;

/** "all ChatGPT conversations except “Work”, and whatever mentions “harbour”". Empty where nothing is covered. */
export function describeScope(rules: readonly ProposedScopeRule[], sources: readonly NamedSource[]): string {
  // Rules keep their targets as strings, so the numeric id is converted before comparing. The rule
  // type matters too, as a source and a kind can have the same number.
  const isMeant = (action: string, id: number, ruleType = "datastore") =>
    rules.some(
      (rule) => rule.ruleType === ruleType && rule.action === action && rule.targetId === String(id),
    );
  const excluded = sources.filter(({ _id }) => isMeant("exclude", _id));
  const kinds = [...Map.groupBy(sources, ({ datasourceId }) => datasourceId)].filter(
    ([id]) => isMeant("include", id, "datasource") && !isMeant("exclude", id, "datasource"),
  );
  // A source whose kind has a rule is not named here: an included kind mentions it already, and an
  // excluded kind overrules its own inclusion.
  const single = sources.filter(
    ({ _id, datasourceId }) =>
      isMeant("include", _id) &&
      !["include", "exclude"].some((action) => isMeant(action, datasourceId, "datasource")),
  );
  // Each single name is a part of its own, while a kind with its exceptions is one part, and so
  // are all searches together. From three parts on, join sets commas anyway.
  const parts = [
    ...quoteNames(single),
    ...kinds.map(([, members]) => describeKind(members, excluded)),
    ...describeSearches(rules),
  ];
  // Without the comma, the second of two would read as one more exception.
  return parts.length === 2 && excluded.length > 0 ? parts.join(", and ") : join(parts);
}

export const beginSentence = (text: string): string =>
  text.replace(/^\p{Ll}/u, (letter) => letter.toUpperCase());

function describeKind(members: readonly NamedSource[], excluded: readonly NamedSource[]): string {
  // Groups made by Map.groupBy have at least one member, so the first can speak for the kind.
  const all = nameAllOf(members[0]!.datasourceName);
  const exceptions = members.filter((source) => excluded.includes(source));
  return exceptions.length > 0 ? `${all} except ${join(quoteNames(exceptions))}` : all;
}

function describeSearches(rules: readonly ProposedScopeRule[]): string[] {
  const searches = rules.filter(
    ({ ruleType, action }) => ruleType === "saved_search" && action === "include",
  );
  if (searches.length === 0) return [];
  // Several searches become one part joined by “or”, since a passage needs to match just one of
  // them.
  const names = searches.map((rule) => `“${nameSearch(rule)}”`);
  return [`whatever mentions ${new Intl.ListFormat("en", { type: "disjunction" }).format(names)}`];
}

/** As it was typed. A phrase needs no second pair of quotes. */
export const nameSearch = ({ metadata, targetId }: ProposedScopeRule): string =>
  String(metadata?.query ?? targetId).replace(/^"([^"]*)"$/, "$1");

/**
 * With 6 sources it gives four quoted names and a count of the other 2, which makes five parts for
 * join. With 4 or fewer there is no count.
 */
function quoteNames(sources: readonly NamedSource[]): string[] {
  const names = sources.slice(0, MOST_NAMES).map(({ name }) => `“${name}”`);
  const more = sources.length - names.length;
  return more > 0 ? [...names, countOf(more, "more source")] : names;
}

const join = (parts: readonly string[]): string => new Intl.ListFormat("en").format(parts);
