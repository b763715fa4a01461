import { type Hit, textOf, withoutRepetitions } from "./hits.ts";

/** A line of the result list. */
export type ResultRow =
  | {
      readonly kind: "hit";
      readonly id: string;
      readonly hit: Hit;
      /** It tells to which document all rows up to the next such row belong. */
      readonly isFirst: boolean;
      /** The document itself, where it was found as well. */
      readonly whole?: Hit;
    }
  /** Further finds in the document above. */
  | {
      readonly kind: "more";
      readonly id: string;
      readonly documentId: number;
      readonly count: number;
      /** How many of them were found by what they mean. */
      readonly closeCount: number;
    };

const SHOWN_OF_DOCUMENT = 3;

/** What the menu of a row is about: an entry that was found by its title, too, is meant as a whole. */
export const subjectOf = ({ hit, whole }: Extract<ResultRow, { kind: "hit" }>): Hit => whole ?? hit;

/** Each for itself. */
export const toSingleRows = (pages: readonly { readonly hits: readonly Hit[] }[]): ResultRow[] =>
  withoutRepetitions(pages.flatMap(({ hits }) => hits)).map((hit) => ({
    kind: "hit",
    id: `hit-${hit._id}`,
    hit,
    isFirst: true,
  }));

/**
 * Puts together what was found in the same document. Later pages add to documents that are listed already, but only
 * behind their "more", so that nothing moves under the reader's eyes.
 */
export function toResultRows(
  pages: readonly { readonly hits: readonly Hit[] }[],
  openedDocuments: ReadonlySet<number>,
): ResultRow[] {
  const pageOf = new Map(pages.flatMap(({ hits }, page) => hits.map(({ _id }) => [_id, page] as const)));
  const documents = Map.groupBy(
    withoutRepetitions(pages.flatMap(({ hits }) => hits)),
    ({ document }) => document._id,
  );
  return [...documents].flatMap(([documentId, hits]) => {
    // The first row shows the title anyway, which many sources repeat with each text.
    const passages = hits.filter((hit) => !(hit.isTitle || isFoundByTitle(hit)));
    const hasPassage = passages.some(({ _id }) => pageOf.get(_id) === pageOf.get(hits[0]!._id));
    const found = hasPassage ? passages : [hits[0]!, ...passages];
    const whole = hits.find(({ _id }) => _id === documentId);
    const isOpened = openedDocuments.has(documentId);
    const shown = found.filter(
      ({ _id }, index) =>
        isOpened || (index < SHOWN_OF_DOCUMENT && pageOf.get(_id) === pageOf.get(found[0]!._id)),
    );
    const rows = shown.map(
      (hit, index): ResultRow => ({
        kind: "hit",
        id: `hit-${hit._id}`,
        hit,
        isFirst: index === 0,
        ...(index === 0 && whole && { whole }),
      }),
    );
    const hidden = found.filter((hit) => !shown.includes(hit));
    if (hidden.length === 0) return rows;
    const counts = { count: hidden.length, closeCount: hidden.filter(({ isClose }) => isClose).length };
    return [...rows, { kind: "more", id: `more-${documentId}`, documentId, ...counts }];
  });
}

const isFoundByTitle = ({ properties, document }: Hit): boolean =>
  properties.length > 0 && properties.every(({ value }) => textOf(value) === textOf(document.title));
