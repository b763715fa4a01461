/*
 * Checks what `extractTurnEntity` makes of a message: the properties, flags, subtype and shape of
 * the turn, and the list of entities embedded in it. The tests feed it raw fields through
 * `message` and mostly compare with `toMatchObject`, which ignores fields that aren't named but
 * still demands the same number and order of array items. So a list of expected entities also
 * proves that nothing else was found.
 */
import { describe, expect, it } from "vitest";
import type { EmbeddedEntity } from "../ai-conversations/embedded-entity.ts";
import { message, type RawMessage } from "./testing/sample-export.ts";
import { extractTurnEntity } from "./turn-entity.ts";

const describeTurn = (fields: RawMessage) => extractTurnEntity(message(fields), "c1");
const componentsOf = (fields: RawMessage) => describeTurn(fields).component_entities;

/**
 * Reduces a page to what the citation tests compare, so that `toEqual` can check it strictly,
 * undefined fields included.
 */
const pageOf = ({ entity_properties: page }: EmbeddedEntity) => [
  page.title,
  page.source_url,
  page.citation_key,
];

describe("what is embedded in a message", () => {
  it("counts the code of parts and fences together", () => {
    // The part of type code comes first and takes "code-0", then the fences of the text count on.
    // These open at characters 2 and 14. The last one has a carriage return after its backticks
    // and isn't expected as code, nor is the null part.
    const parts = [
      { content_type: "code", language: "python" },
      "a ```js\nx\n``` ```\ny``` ```\r\nno```",
      null,
    ];
    const turn = describeTurn({ content: { content_type: "text", parts } });
    // Only the language of the code part is expected here, not the "js" of the fence.
    expect(turn.entity.properties).toMatchObject({ has_code_blocks: true, code_languages: ["python"] });
    expect(turn.component_entities).toMatchObject([
      { component_id: "code-0", entity_properties: { language: "python", is_executable: true } },
      { component_id: "code-1", position_in_content: 2, entity_properties: { language: "js" } },
      { component_id: "code-2", position_in_content: 14, entity_properties: { language: "text" } },
    ]);
  });

  it("names each reference and each search result of the text once", () => {
    // Single quotes around the name are accepted too, so this equals the bare mention that
    // follows, and the syntax kept is that of the marked one.
    const marked = `\uE200entity\uE202["city", 'Rome', 1]\uE201`;
    // "turn01search0" and the marked "turn1search0" are one citation. It is expected first because
    // marked forms are gathered before bare ones, although it stands last in the text.
    const content = `${marked} entity["city","Rome",1] citeturn0search3turn01search0 \uE200cite\uE202turn1search0\uE201`;
    expect(componentsOf({ content })).toMatchObject([
      { component_id: "entity-ref-0", entity_properties: { name: "Rome", raw_syntax: marked } },
      { component_id: "cite-turn1search0" },
      { component_id: "cite-turn0search3" },
    ]);
  });

  it("lists the sources of the metadata", () => {
    // The ids count on through three lists: search results, then content references, then
    // citations. The citations of a file and without metadata yield nothing, which leaves three
    // entities.
    const metadata = {
      search_result_groups: [
        { entries: [], results: [{ title: "News", url: "https://a.example", domain: "a" }] },
      ],
      content_references: [{ matched_text: "[1]", start_idx: 4 }],
      citations: [
        { start_ix: 7, metadata: { type: "webpage", url: "https://b.example" } },
        { metadata: { type: "file" } },
        { metadata: null },
      ],
    };
    expect(componentsOf({ metadata })).toMatchObject([
      {
        component_id: "citation-0",
        entity_properties: { title: "News", publisher: "a" },
        placement: "appended",
      },
      { component_id: "citation-1", entity_properties: { notes: "Type: unknown" }, position_in_content: 4 },
      {
        component_id: "citation-2",
        entity_properties: { title: "Untitled", source_url: "https://b.example" },
      },
    ]);
  });

  it("tells where the web pages are to which the text refers", () => {
    const page = (name: string, fields = {}) => ({ title: name, url: `https://${name}.example`, ...fields });
    // The parts of this reference are joined into the key "turn1search4".
    const refs = [{ turn_index: 1, ref_type: "search", ref_index: 4 }];
    // Names two results, which go to the pages in order: "first" gets "turn0search2", and its
    // supporting website "second" gets "turn0search0". The footnote has only a blank as its
    // matched text, so "third" has no key.
    const matched_text = "\uE200cite\uE202turn0search2\uE202turn0search0\uE201";
    const metadata = {
      search_result_groups: [{ entries: [page("found", { ref_id: refs[0] }), { url: null }] }],
      content_references: [
        {
          type: "grouped_webpages",
          matched_text,
          start_idx: 3,
          items: [page("first", { attribution: "First", supporting_websites: [page("second")] })],
        },
        { type: "sources_footnote", matched_text: " ", sources: [page("third")] },
      ],
    };
    expect(componentsOf({ metadata })?.map(pageOf)).toEqual([
      ["found", "https://found.example", "turn1search4"],
      ["Untitled", undefined, undefined],
      ["first", "https://first.example", "turn0search2"],
      ["second", "https://second.example", "turn0search0"],
      ["third", "https://third.example", undefined],
    ]);
  });

  it("knows the older marks of web pages", () => {
    // Both have the same address yet stay two entities, so citations aren't merged by their URL.
    const citations = ["a", "b"].map((title) => ({
      metadata: { type: "webpage", title, url: "https://a.example" },
    }));
    // The marks are paired with the citations by their order in the text: 13 comes first and goes
    // to "a". The number is no index into the list.
    const content = "One 【13†source】 and two 【2†source】";
    expect(componentsOf({ content, metadata: { citations } })?.map(pageOf)).toEqual([
      ["a", "https://a.example", "13†source"],
      ["b", "https://a.example", "2†source"],
    ]);
  });

  it("describes images and files by their attachments", () => {
    const dalle = { gen_id: "g1", edit_op: "inpainting" };
    // The first pointer has a scheme that isn't taken for an asset, so the second part becomes
    // "image-0". It still counts as a place: the file is at position 2.
    const parts = [
      { content_type: "image_asset_pointer", asset_pointer: "https://elsewhere" },
      { content_type: "image_asset_pointer", asset_pointer: "sediment://1", width: 2, metadata: { dalle } },
      { content_type: "file", asset_pointer: "file-service://file-2", size_bytes: 7 },
    ];
    // Where part and attachment disagree, the expectations settle which wins: the image's
    // dimensions come from the attachment, 3 by 4, but the file's size comes from the part, 7 and
    // not 9. The second attachment belongs to "file-2" although its id lacks the prefix, since
    // only its name can make the type "Pdf".
    const attachments = [
      { id: "1", name: "cat.png", mimeType: "image/png", width: 3, height: 4 },
      { id: "2", name: "Report.PDF", size: 9 },
    ];
    const turn = describeTurn({
      content: { content_type: "multimodal_text", parts },
      metadata: { attachments },
    });
    // A PDF sets the flag for attachments but not the one for documents.
    expect(turn.propertyFlags).toMatchObject({ hasImage: true, hasAttachments: true, hasDocument: false });
    expect(turn.component_entities).toMatchObject([
      {
        component_id: "image-0",
        entity_variant: "dalle-edited",
        entity_properties: {
          asset_id: "1",
          filename: "cat.png",
          mime_type: "image/png",
          size_bytes: null,
          dimensions: { width: 3, height: 4 },
          dalle: { ...dalle, gen_size: null },
        },
      },
      {
        component_id: "file-0",
        entity_type: "Pdf",
        position_in_content: 2,
        entity_properties: { asset_scheme: "file-service", size_bytes: 7, mime_type: null },
      },
    ]);
  });
});

it("finds the plots of a program and what was said aloud", () => {
  // Only the first entry has an image address, so the null one and the printed text add no
  // entities.
  const images = [
    { image_url: "file-service://file-P1", width: 2, height: 3 },
    { image_url: null },
    { text: "1" },
  ];
  // The combined part yields two entities, and its pointers come in two forms: a record for the
  // audio and a plain string for the video. The type "audio/wav" is made from the format.
  const parts = [
    { content_type: "audio_asset_pointer", asset_pointer: "sediment://file_1", format: "wav", size_bytes: 5 },
    {
      content_type: "real_time_user_audio_video_asset_pointer",
      audio_asset_pointer: { asset_pointer: "sediment://file_2" },
      video_container_asset_pointer: "sediment://file_3",
    },
  ];
  const metadata = { aggregate_result: { messages: images } };
  expect(componentsOf({ content: { content_type: "multimodal_text", parts }, metadata })).toMatchObject([
    {
      component_id: "image-0",
      entity_type: "Image",
      entity_properties: { asset_id: "file-P1", dimensions: { width: 2, height: 3 } },
    },
    {
      entity_type: "Audio",
      entity_properties: { asset_id: "file_1", mime_type: "audio/wav", size_bytes: 5 },
    },
    { entity_type: "Audio", entity_properties: { asset_id: "file_2" } },
    { entity_type: "Video", entity_properties: { asset_id: "file_3" } },
  ]);
});

// Both rows have the search queries, so it is the result groups that turn a request into a result,
// even if the one group is empty.
it.each<[string, string, RawMessage]>([
  ["tool-request", "tool/web-search", { metadata: { search_model_queries: {} } }],
  [
    "tool-result",
    "tool/web-search/results",
    { metadata: { search_model_queries: {}, search_result_groups: [{}] } },
  ],
])("tells a tool's %s by what it brings", (subtype, shape, fields) => {
  const turn = describeTurn({ role: "tool", name: "web.run", ...fields });
  expect(turn.entity.subtype).toBe(subtype);
  expect(turn.shape.join("/")).toBe(`chat/turn/message/${shape}`);
});

// Falling back on the clock would change the block with each import. The fixed time must reach the
// embedded code as well as the turn.
it("gives a message without a time the same one in each import", () => {
  const { entity, component_entities } = describeTurn({ create_time: null, content: "```\na```" });
  expect(entity.properties.timestamp).toBe("1970-01-01T00:00:00.000Z");
  expect(component_entities?.[0]?.entity_properties.created_at).toBe("1970-01-01T00:00:00.000Z");
});
