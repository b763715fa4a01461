import { Unarchiver } from "node-typedstream";
import { expect, it } from "vitest";
import { tempFolder } from "../../../../../libs/testing/temp-folder.ts";
import type { ChatMessage } from "../messages-rows.ts";
import { archiveText } from "../testing/write-messages.ts";
import { readArchivedText } from "./archived-text.ts";
import { enrichAllData } from "./enrich-all-data.ts";
import { PageEnricher, resolveHelperPaths } from "./page-enricher.ts";
import { parsePayloadData } from "./payload-data.ts";
import { parseSummaryInfo } from "./summary-info.ts";

const list = (content: string) =>
  Buffer.from(`<?xml version="1.0"?><plist version="1.0"><dict>${content}</dict></plist>`);
const uid = (place: number) => `<dict><key>CF$UID</key><integer>${place}</integer></dict>`;
const archive = (...objects: readonly string[]) =>
  list(
    `<key>$archiver</key><string>NSKeyedArchiver</string><key>$top</key><dict><key>root</key>${uid(1)}</dict>
     <key>$objects</key><array><string>$null</string>${objects.join("")}</array>`,
  );

it.each(["Hi", "far ".repeat(50), "𝖍𝖊𝖑𝖑𝖔 \uFFFC"])(
  "reads the text “%s” as the whole archive has it",
  (text) => {
    const [group] = Unarchiver.open(archiveText(text)).decodeAll();
    expect([readArchivedText(archiveText(text)), group.values[0].string]).toEqual([text, text]);
  },
);

const messages = ["One", "", "Three"].map((text, index) => {
  const message = {
    message_ROWID: index + 1,
    guid: `m${index + 1}`,
    handle_id: "self",
    attributedBody: archiveText(text),
  };
  return {
    text: null,
    date: null,
    service: null,
    message_summary_info: null,
    ...message,
  } as unknown as ChatMessage;
});

it("has texts decoded by a program, a few at a time", async () => {
  const progress: number[] = [];
  const { enrichedMessages, stats } = await enrichAllData(messages, [], {
    ...resolveHelperPaths(),
    exchangeFolder: tempFolder(),
    attributedBodyChunkSize: 2,
    onProgress: (phase, done) => phase === "parsing-attributed-body" && progress.push(done),
  });
  expect(progress).toEqual([0, 2, 3]);
  expect([...enrichedMessages.values()]).toEqual([
    { attributedBody: { rowid: 1, plainText: "One" } },
    {},
    { attributedBody: { rowid: 3, plainText: "Three" } },
  ]);
  expect(stats).toMatchObject({ attributedBodyParsed: 2, errors: [] });
});

it("reads texts by itself when the program fails", async () => {
  const enricher = new PageEnricher("/nowhere", { emitProgress() {} });
  const enriched = await enricher.enrich(messages);
  expect(enriched.get("m1")).toEqual({ attributedBody: { rowid: 1, plainText: "One" } });
  expect(enricher.stats.errors).toEqual(["AttributedBody parsing failed: 3 of 3 were not decoded"]);
});

it("tells how far the first page is, and nothing of those that are decoded during the writing", async () => {
  const progress: string[] = [];
  const emitProgress = (percent: number, message: string) => progress.push(`${message}: ${percent} %`);
  const enricher = new PageEnricher(tempFolder(), { emitProgress });
  await enricher.enrich(messages);
  await enricher.enrich(messages);
  expect(progress).toEqual([
    "Enrichment: parsing-attributed-body: 0 %",
    "Enrichment: parsing-attributed-body: 30 %",
    "Enrichment: parsing-nskeyedarchiver: 30 %",
    "Enrichment: enriching-messages: 60 %",
    "Enrichment: enriching-attachments: 80 %",
    "Enrichment: parsing-summary-info: 100 %",
    "Enrichment: parsing-summary-info: 100 %",
    "Enrichment: enrichment-complete: 100 %",
  ]);
});

it("finds the page of a link, and what an app says", () => {
  const url = `<dict><key>NS.base</key>${uid(0)}<key>NS.relative</key><string>https://example.org/?a=1</string></dict>`;
  const link = archive(
    `<dict><key>richLinkMetadata</key>${uid(2)}</dict>`,
    `<dict><key>URL</key>${uid(3)}<key>title</key>${uid(4)}</dict>`,
    url,
    "<string>Example</string>",
  );
  expect(parsePayloadData(link, "com.apple.messages.URLBalloonProvider")).toEqual({
    provider: "url-preview",
    data: { url: "https://example.org/?a=1", title: "Example" },
  });
  const game = archive(
    `<dict><key>NS.keys</key><array>${uid(2)}${uid(3)}</array><key>NS.objects</key><array>${uid(4)}${uid(5)}</array></dict>`,
    "<string>ldtext</string>",
    "<string>URL</string>",
    "<string>Your move</string>",
    url,
  );
  expect(parsePayloadData(game, "com.example.game")).toEqual({
    provider: "com.example.game",
    data: { ldtext: "Your move", URL: "https://example.org/?a=1" },
  });
  expect(parsePayloadData(list("<key>a</key><integer>1</integer>"), "com.example.game")).toMatchObject({
    raw: true,
  });
  expect(parsePayloadData(Buffer.from("?"), "com.example.game")).toBeUndefined();
});

it("tells earlier versions of an edited message, in both forms that there are", () => {
  const version = (text: string, time: number) =>
    `<dict><key>d</key><real>${time}</real><key>t</key>${text}</dict>`;
  const data = `<data>${archiveText("Then").toString("base64")}</data>`;
  const parts = list(
    `<key>ec</key><dict><key>0</key><array>${version(data, 1)}${version("<string>Now</string>", 2)}</array></dict>`,
  );
  expect(parseSummaryInfo(parts)).toEqual({
    editHistory: {
      editCount: 1,
      versions: [
        { timestamp: 1, text: "Then" },
        { timestamp: 2, text: "Now" },
      ],
    },
  });
  const numbered = list(`<key>ec</key><integer>2</integer><key>0</key>${version("<string>A</string>", 1)}
    <key>1</key>${version("<data>AAAA</data>", 2)}`);
  expect(parseSummaryInfo(numbered)).toEqual({
    editHistory: {
      editCount: 2,
      versions: [
        { timestamp: 1, text: "A" },
        { timestamp: 2, text: null, unparsed: true },
      ],
    },
  });
  expect(parseSummaryInfo(list("<key>ec</key><integer>0</integer>"))).toBeUndefined();
});
