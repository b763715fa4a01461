/*
 * Checks what the filters `within` and `phrase` find together in one document, in the order of
 * creation and at most ten at a time. Texts go first; the names beside them count only if no text
 * beneath the document holds the phrase. A document is a row without a container, to which its
 * blocks point.
 */
import { expect, it } from "vitest";
import { addRow, tempVault } from "../../../database/vault/testing/temp-vault.ts";
import { executeBlocksUiQuery } from "./block-list.ts";

function emptyVault() {
  const vault = tempVault();
  const datastore = addRow(vault, "datastore", { datasource: addRow(vault, "datasource", {}) });
  const add = (content: string, container: number | null, property_text = "") =>
    addRow(vault, "block", {
      datastore,
      content,
      property_text,
      container,
      root_id: container,
      id_path: "[]",
      annotations_blocks: "[]",
      annotations_marks: "[]",
      metadata: "{}",
    });
  const findIn = (document: number, value: string) =>
    executeBlocksUiQuery(
      vault,
      [
        { field: "within", operator: "eq", value: document },
        { field: "phrase", operator: "contains", value },
      ],
      [{ field: "createdTime", direction: "asc" }],
      { limit: 10, offset: 0 },
    ).rows.map(({ _id }) => _id);
  return { vault, add, findIn };
}

it("finds a phrase in a document as a search does, and nowhere else", () => {
  const { add, findIn } = emptyVault();
  const mail = add("The rent", null, "Gudrun Holz");
  // Holds the first phrase too, but in another document.
  add("The rent is fair", add("Another mail", null));
  // Marks of formatting and a line break stand between the words, which must still count as
  // neighbours.
  const fair = add("I think the **rent** is\n**fair**.", mail);
  const long = add('Our long\u2011term plan for Zürich, as "Gudrun" (32) said', mail);
  const texts = ['"rent is fair"', "long-term", "gudrun", "zurich", "is", "rent fair", 'as "gudrun', "(32)"];
  expect(texts.map((text) => findIn(mail, text))).toEqual([
    [fair],
    [long],
    [long],
    [long],
    [fair],
    [],
    [long],
    [long],
  ]);
});

it("leads to where somebody is mentioned, and to all that they wrote only if nobody is", () => {
  const { add, findIn } = emptyVault();
  const chat = add("Dan, Carla and others", null);
  const people = ["Dan", "李娜", "José", "Carla"];
  const written = people.map((name) => Array.from({ length: 10 }, () => add("We could walk", chat, name)));
  const mentions = ["Ask Dan", "问李娜吧", "For José"].map((text) => add(text, chat, "Carla"));
  const findings = ["dan", "李娜", "jose", "carla"].map((name) => findIn(chat, name));
  const [dan, ...others] = mentions;
  // Dan is named in the title and in one text, so both are found. Carla is named only in the
  // title, which doesn't count as a mention, so what she wrote is found as well: the chat and nine
  // of her ten texts fill the page of ten.
  expect(findings).toEqual([[chat, dan], ...others.map((id) => [id]), [chat, ...written[3]!.slice(0, 9)]]);
});

it("begins at the top, however much a document holds", () => {
  const { vault, add, findIn } = emptyVault();
  const book = add("The book", null);
  const first = add("A long chapter that begins with the rent", book);
  // One transaction spares SQLite a commit for each of the 10,000 rows.
  vault.transaction(() => {
    for (let paragraph = 0; paragraph < 10_000; paragraph += 1) add("Rent", book);
  });

  // Short texts rank higher by relevance, and with the chapter there are more finds than a search
  // keeps. It comes first only if the finds are taken from the top.
  expect(findIn(book, "rent")[0]).toBe(first);
});
