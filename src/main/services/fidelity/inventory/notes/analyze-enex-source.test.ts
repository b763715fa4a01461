import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { tempFolder } from "../../../../libs/testing/temp-folder.ts";
import { analyzeEnexSource, parseEnexCompactTimestamp } from "./analyze-enex-source.ts";

it("goes on after a note that breaks off, and measures attachments", async () => {
  const path = join(tempFolder(), "notes.enex");
  const photo = "<resource><data encoding='base64'>\nAAAA\nAA==\n</data><mime>Image/PNG</mime></resource>";
  const notes = [
    `<note><title>First</title><tag>b</tag><tag>a</tag><content><![CDATA[<en-note/>]]></content>
      <note-attributes><latitude>0</latitude><source-url>https://example.org</source-url><author/></note-attributes>
      ${photo}<resource><data/></resource></note>`,
    "<note><title>Broken</title><content>",
    "<note><content><![CDATA[]]></content></note>",
  ];
  writeFileSync(path, `<en-export version="10">${notes.join("")}</en-export>`);

  const { records, resources, componentInventory } = await analyzeEnexSource(path, undefined);
  expect(records.map(({ title }) => title)).toEqual(["First", "(untitled)"]);
  expect(records[0]).toMatchObject({
    tags: ["a", "b"],
    resourceCount: 1,
    timestamps: {},
    attributes: { latitude: 0, sourceUrl: "https://example.org", _rawContent: "<en-note/>" },
  });
  expect(records[0]!.attributes).not.toHaveProperty("author");
  expect(resources).toEqual({
    total: 1,
    byMimeType: { "Image/PNG": 1 },
    totalBase64Chars: 8,
    estimatedBinaryBytes: 6,
  });
  expect(componentInventory).toMatchObject({ entries: 2, images: 1, attachments: 0, tags: 2 });
});

it.each([
  ["20230115T103000Z", Date.UTC(2023, 0, 15, 10, 30)],
  ["20230230T000000", Date.UTC(2023, 2, 2)],
  ["20230115T10300", undefined],
  ["2023-01-15T10:30:00Z", undefined],
])("reads the time %s", (text, time) => expect(parseEnexCompactTimestamp(text)).toBe(time));
