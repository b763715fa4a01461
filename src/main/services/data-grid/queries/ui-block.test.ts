/*
 * Checks how stored rows become the blocks of the window: a full conversion field by field, an
 * unknown datastore, damaged rows amid a batch, and values that parse but fail the check of the
 * result. Each test varies the one sound `ROW` and resolves names through the shared `NAMES`.
 */
import { describe, expect, it } from "vitest";
import { buildNameLookupContext } from "./name-lookup-context.ts";
import { toUiBlock, toUiBlockBatch } from "./ui-block.ts";

const ROW = {
  _id: 7,
  source_uid: "uid",
  content: "Hello",
  property_text: "",
  sequence: 2,
  ctime: 1000,
  mtime: 2000,
  structure_type: "sequence",
  is_boundary: 1,
  is_entry: 0,
  datastore: 3,
  container: 5,
  root_id: 4,
  annotations_text: "Hello",
  annotations_blocks: '[{"id":"b1"}]',
  annotations_marks: "",
  metadata: null,
  id_path: '["root","parent"]',
};
/**
 * Datastore 3 leads to datasource 9, and that to "mbox".
 */
const NAMES = buildNameLookupContext(
  [{ _id: 3, name: "Mail of 2020", datasource: 9 }],
  [{ _id: 9, name: "mbox" }],
);

describe("toUiBlockBatch", () => {
  it("turns a stored block into the one that the window knows", () => {
    // A start of 0 stays in `dateFields` but gets no field of its own, while the end of 5000 gets
    // one.
    const dates = '{"startDate":0,"endDate":5000}';
    const preview = { bookmark_url: "https://a.example/", link_preview_status: "ready" };
    // "soon" can't be read as a time and becomes null, without failing the row.
    const times = { link_preview_fetched_at: "2024-01-01T00:00:00Z", link_preview_expires_at: "soon" };
    const row = { ...ROW, ...preview, ...times, link_preview_has_image: 1, date_fields: dates };
    expect(toUiBlockBatch([row], NAMES).valid).toEqual([
      {
        _id: 7,
        sourceUid: "uid",
        content: "Hello",
        sequence: 2,
        createdTime: new Date(1000),
        editedTime: new Date(2000),
        datastoreId: 3,
        datastoreName: "Mail of 2020",
        datasourceId: 9,
        datasourceName: "mbox",
        rootId: 4,
        container: 5,
        idPath: ["root", "parent"],
        isBoundary: true,
        isEntry: false,
        offsetContent: { text: "Hello", blocks: [{ id: "b1" }], marks: [] },
        metadata: {},
        dateFields: { startDate: 0, endDate: 5000 },
        endDate: 5000,
        bookmarkUrl: "https://a.example/",
        linkPreviewStatus: "ready",
        linkPreviewFetchedAt: new Date("2024-01-01T00:00:00Z"),
        linkPreviewExpiresAt: null,
        linkPreviewHasImage: true,
        linkPreviewHasFavicon: false,
      },
    ]);
  });

  it("leaves the names of an unknown datastore empty", () => {
    const [block] = toUiBlockBatch([{ ...ROW, datastore: 4, id_path: "" }], NAMES).valid;
    expect(block).toMatchObject({ datastoreName: "", datasourceName: "", datasourceId: 0, idPath: [] });
  });

  it("converts the others when some rows are damaged", () => {
    // The lone bracket is a text, so it passes the check of the columns and fails only when
    // parsed: hence the empty path. The last two fail the check itself. The indexes count all rows
    // given, the sound one included.
    const rows = [{ ...ROW, annotations_blocks: "[" }, ROW, null, { ...ROW, content: 5 }];
    const { valid, invalid } = toUiBlockBatch(rows, NAMES);
    expect(valid).toHaveLength(1);
    expect(invalid).toEqual([
      { index: 0, errors: [{ path: [], message: expect.stringContaining("JSON"), code: "custom" }] },
      { index: 2, errors: [expect.objectContaining({ path: [] })] },
      { index: 3, errors: [expect.objectContaining({ path: ["content"] })] },
    ]);
  });

  it("says what is wrong with a value that reads but doesn't fit", () => {
    // Both texts are valid JSON of the wrong shape, so one message names both fields.
    expect(toUiBlock({ ...ROW, metadata: "[]", id_path: "[1]" }, "", "", 0)).toMatchObject({
      success: false,
      message: expect.stringMatching(/^Transform output validation failed: idPath\.0: .+; metadata: /),
    });
  });
});
