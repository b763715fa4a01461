/*
 * Checks how hits become rows: grouped by document, or one by one. The helpers build a hit from
 * its id and that of its document and write the rows as short strings, so each expectation reads
 * like the list itself. A hit with the same id as its document stands for a find in the title.
 */
import { expect, it } from "vitest";
import type { Hit } from "./hits.ts";
import { subjectOf, toResultRows, toSingleRows } from "./result-rows.ts";

const hit = (_id: number, documentId: number, more: Partial<Hit> = {}): Hit => ({
  _id,
  sourceUid: `${_id}`,
  rootId: documentId,
  container: documentId,
  datastoreId: 1,
  datasourceName: "",
  sourceName: "",
  names: ["entry", "entries"],
  document: { _id: documentId, sourceUid: "", title: [] },
  isTitle: _id === documentId,
  properties: [],
  excerpt: [{ text: `${_id}`, isMatch: false }],
  ...more,
});

/**
 * "*11" is the first row of a document, "12" a further one, and "+1" a line for one hidden find.
 */
const write = (pages: Hit[][], opened: number[] = []) =>
  toResultRows(
    pages.map((hits) => ({ hits })),
    new Set(opened),
  ).map((row) => (row.kind === "more" ? `+${row.count}` : `${row.isFirst ? "*" : ""}${row.hit._id}`));

it("puts the finds of a document together, and most of many behind the last", () => {
  // Document 1 has four finds, of which three are shown. Hits 2 and 3 are title finds and give way
  // to the passages of their documents.
  const page = [hit(11, 1), hit(21, 2), hit(12, 1), hit(13, 1), hit(2, 2), hit(14, 1), hit(3, 3), hit(31, 3)];
  expect(write([page])).toEqual(["*11", "12", "13", "+1", "*21", "*31"]);
  expect(write([page], [1])).toEqual(["*11", "12", "13", "14", "*21", "*31"]);
});

it("what is done with an entry that was found by its title, too, is done with all of it", () => {
  // Hit 1 gets no row of its own but is attached to the first row, whose subject thus becomes the
  // whole document. Row 12 still stands for itself.
  const rows = toResultRows([{ hits: [hit(1, 1), hit(11, 1), hit(12, 1), hit(21, 2)] }], new Set());
  expect(rows.map((row) => row.kind === "hit" && [row.hit._id, subjectOf(row)._id])).toEqual([
    [11, 1],
    [12, 12],
    [21, 21],
  ]);
});

it("a later page leaves the rows above it where they are", () => {
  // Hit 12 belongs to document 1 but comes with the second page, so it is only counted, while the
  // new document 2 is added at the end.
  expect(write([[hit(11, 1)], [hit(12, 1), hit(21, 2)]])).toEqual(["*11", "+1", "*21"]);
});

it("shows a message and its first paragraph once", () => {
  const excerpt = [{ text: "Hello", isMatch: true }];
  const message = hit(11, 1, { excerpt });
  const paragraph = hit(12, 1, { excerpt, container: 11 });
  const answer = hit(13, 1, { excerpt });
  // The paragraph lies in container 11 and has the same text, so it is dropped. Hit 13 has that
  // text too, but it is no part of the message and stays.
  expect(write([[message, paragraph, answer]])).toEqual(["*11", "13"]);
  // Whichever of the two comes first is kept.
  expect(write([[paragraph, answer, message]])).toEqual(["*12", "13"]);
});

it("leaves out what was only found by the title above it", () => {
  const title = [{ text: "Bread", isMatch: true }];
  const document = { _id: 1, sourceUid: "", title };
  const repeating = { document, properties: [{ key: "conversation", value: title }] };
  const telling = { document, properties: [{ key: "sender", value: [{ text: "Ms Bread", isMatch: true }] }] };
  // The only property of 11 and 12 equals the title, so they add nothing. "Ms Bread" differs from
  // "Bread", which keeps 13.
  expect(write([[hit(11, 1, repeating), hit(12, 1, repeating), hit(13, 1, telling)]])).toEqual(["*13"]);
});

it("lists the finds one by one in their order, whatever they belong to", () => {
  // Hit 12 stays last although its document was already listed at the top.
  const rows = toSingleRows([{ hits: [hit(11, 1), hit(21, 2)] }, { hits: [hit(12, 1)] }]);
  expect(rows.map(({ id }) => id)).toEqual(["hit-11", "hit-21", "hit-12"]);
});
