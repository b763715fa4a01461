/*
 * Finds the references that ChatGPT writes into the text of a message and turns them into embedded
 * entities. Both extractors work alike: they match the text parts one by one, in a form with
 * special marks and in a bare form, parse the matches, drop repeats with `firstOfEach` and
 * describe what is left. Within a part the marked matches come before the bare ones, so the
 * results needn't follow the order of the text.
 */
import { BARE_ENTITY, MARKED_ENTITY, readEntity } from "../../../../../../shared/reading/chatgpt-signs.ts";
import { EntityType } from "../../shared/vocabulary/entity-type.ts";
import type { EmbeddedEntity } from "../ai-conversations/embedded-entity.ts";
import { ChatGptMarkup } from "./chatgpt-markup.ts";
import type { ChatGptMessage } from "./export-records.ts";
import { exportTime } from "./export-time.ts";
import { textPartsOf } from "./message-parts.ts";

const { START, END, SEPARATOR } = ChatGptMarkup;

/**
 * Takes everything up to the end mark, since one citation may list several results. `matchAll`
 * throws without the "g" flag.
 */
const MARKED_CITATIONS = new RegExp(`${START}cite${SEPARATOR}([^${END}]*)${END}`, "g");
/**
 * No end mark closes this form, so it takes just an unbroken run: "citeturn0search3turn1search0"
 * gives two results.
 */
const BARE_CITATIONS = /cite((?:turn\d+search\d+)+)/g;
const CITATION = /turn(\d+)search(\d+)/g;

const INLINE_CITATION = {
  relationship: "citation",
  placement: "inline",
  role: "citation",
  source: "content",
} as const;

/** The people, places and things that the text marks, each of them once. */
export function extractChatGptEntityReferences({ content }: ChatGptMessage): EmbeddedEntity[] {
  const matches = textPartsOf(content.parts).flatMap((text) => [
    ...text.matchAll(MARKED_ENTITY),
    ...text.matchAll(BARE_ENTITY),
  ]);
  const entities = matches.flatMap(([raw_syntax, category = "", name = "", index]) => {
    const entity = readEntity(category, name, index);
    // A match that `readEntity` can't make sense of is dropped.
    return entity ? { ...entity, raw_syntax } : [];
  });
  // `raw_syntax` is left out of the key, so a marked and a bare mention of the same entity merge
  // and the first one's syntax is kept.
  const references = firstOfEach(entities, ({ category, name, index }) =>
    JSON.stringify([category, name, index]),
  );
  // Numbered after repeats are gone, so the ids have no gaps.
  return references.map(({ raw_syntax, category, name, index }, position) => ({
    component_id: `entity-ref-${position}`,
    entity_type: EntityType.Reference,
    entity_subtype: "chatgpt-entity",
    entity_properties: {
      category,
      name,
      reference_index: index,
      raw_syntax,
      tags: ["chatgpt-entity", category],
    },
    ...INLINE_CITATION,
  }));
}

/** The results of web searches that the text refers to, each of them once. */
export function extractChatGptWebSearchCitations({ content, create_time }: ChatGptMessage): EmbeddedEntity[] {
  // The message's own time, not that of the import.
  const accessed_at = exportTime(create_time).toISOString();
  const bodies = textPartsOf(content.parts).flatMap((text) => [
    ...text.matchAll(MARKED_CITATIONS),
    ...text.matchAll(BARE_CITATIONS),
  ]);
  const citations = bodies.flatMap(([, body = ""]) =>
    Array.from(body.matchAll(CITATION), ([, turn, result]) => ({
      turn: Number(turn),
      result: Number(result),
    })),
  );
  return firstOfEach(citations, referenceOf).map((citation) => ({
    component_id: `cite-${referenceOf(citation)}`,
    entity_type: EntityType.Citation,
    entity_subtype: "chatgpt-web-search",
    entity_properties: {
      title: `Web Search Citation (turn ${citation.turn}, result ${citation.result})`,
      source_type: "article",
      accessed_at,
      tags: ["chatgpt-web-search", "inline-citation"],
      notes: `Raw reference: ${referenceOf(citation)}`,
    },
    ...INLINE_CITATION,
  }));
}

function referenceOf({ turn, result }: { readonly turn: number; readonly result: number }): string {
  return `turn${turn}search${result}`;
}

function firstOfEach<Item>(items: readonly Item[], keyOf: (item: Item) => string): Item[] {
  const keys = new Set<string>();
  // The left side is read before `add` runs, so an item stays only if its key made the set grow.
  // For a, b, a: 0 < 1, 1 < 2, then 2 < 2 drops the last.
  return items.filter((item) => keys.size < keys.add(keyOf(item)).size);
}
