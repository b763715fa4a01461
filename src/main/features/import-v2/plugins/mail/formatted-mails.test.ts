/*
 * Sends one HTML mail through the mbox and the PST plugin and follows its formats to the end. The
 * body block's content is checked first, then the marks that the parser makes from content and
 * metadata, then the text that is written back from those marks.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { readText } from "../../../../../../shared/reading/read-text.ts";
import { writeText } from "../../../../../../shared/reading/write-text.ts";
import { tempFolder } from "../../../../libs/testing/temp-folder.ts";
import type { AbstractBasePlugin } from "../../framework/abstract-base-plugin.ts";
import { createPluginContext, runPlugin } from "../../framework/testing/run-plugin.ts";
import { kestruneBlockParser } from "../../parsing/parse-block.ts";
import { textDatasourceOf } from "../../parsing/text-datasource.ts";
import { MboxPluginV2 } from "./mbox/mbox-plugin-v2.ts";
import { OutlookPstPluginV2 } from "./pst/outlook-pst-plugin-v2.ts";
import { fakeArchive, fakeItem } from "./pst/testing/fake-archive.ts";

const TICKET = "https://ferry.example.org/ticket/88123";
/**
 * Without its formats `19<sup>99</sup>` reads as 1999, so only the marks can tell the price.
 */
const HTML = `Now <s>€ 19<sup>99</sup></s> € 12<sup>99</sup>, <a href="${TICKET}">your ticket</a>`;
const MBOX = `From ann@x.org Mon Jan 01 10:00:00 2018\nSubject: Ferry\nContent-Type: text/html; charset=utf-8\n\n${HTML}\n`;
const PST = { items: [fakeItem({ messageClass: "IPM.Note", subject: "Ferry", html: HTML })] };

// The contents differ, as just the PST one spells out the link's address, but both rows have to
// give the same marks.
it.each<[name: string, datasourceName: string, plugin: AbstractBasePlugin, content: string]>([
  ["ferry.mbox", "mbox", new MboxPluginV2(), "Now € 1999 € 1299, your ticket"],
  [
    "ferry.pst",
    "outlook-pst",
    new OutlookPstPluginV2(fakeArchive(PST)),
    `Now € 1999 € 1299, [your ticket](${TICKET})`,
  ],
])("shows the prices and links of %s as they were written", async (name, datasourceName, plugin, content) => {
  const path = join(tempFolder(), name);
  // The PST row gets this file too, though its mail is in the fake archive handed to the plugin.
  writeFileSync(path, MBOX);
  const { context } = await createPluginContext(path);
  const { blocks } = await runPlugin(plugin, path, context);
  const block = blocks.find(({ metadata }) => metadata.processed_data.blockType === "email-body")!;
  expect(block.content).toBe(content);

  const { metadata } = block;
  const { text, marks } = kestruneBlockParser(
    content,
    textDatasourceOf(metadata) ?? datasourceName,
    metadata,
  );
  // Takes the two numbers in a range as start and end: in "Now € 1999", 4 and 10 give "€ 1999".
  const wordsOf = (range: string) => text.slice(...(range.match(/\d+/g)!.map(Number) as [number, number]));
  expect(marks.map(({ type, range, attributes }) => [type, wordsOf(range), attributes.url])).toEqual([
    ["delete", "€ 1999", undefined],
    ["superscript", "99", undefined],
    ["superscript", "99", undefined],
    ["link", "your ticket", TICKET],
  ]);
  const read = readText({ content, annotations_text: text, annotations_marks: marks, metadata });
  expect(writeText(read)).toBe(`Now ~~€ 19^99~~ € 12^99, [your ticket](${TICKET})`);
});
