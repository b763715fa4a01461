/*
 * Runs the parsing stage on a real temporary database and reads back what it stored. Each test
 * describes its blocks together with their differences from the last state; parseBlocks writes
 * both, executes the stage and returns the parsed rows, the statistics and the context. That way
 * the SQL which selects the blocks is tested along with the handling of failures and the choice of
 * the data source.
 */
import { join } from "node:path";
import { afterEach, describe, expect, it, onTestFinished, vi } from "vitest";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { CancellationToken } from "../framework/cancellation-token.ts";
import { PipelineContext, type PipelineContextOptions } from "../framework/pipeline-context.ts";
import { TempDatabase } from "../framework/temp-database.ts";
import { toTempDbBlock } from "../framework/to-temp-db-block.ts";
import type { DiffType } from "../framework/write-block-row.ts";
import { ContentParser } from "./content-parser.ts";
import { ParsingStage } from "./parsing-stage.ts";
import type { ParsingMetadata } from "./parsing-statistics.ts";

afterEach(() => vi.restoreAllMocks());

/**
 * Without content a block has its uid as text, and without a diff it counts as added. The name in
 * changed becomes the one changed property of the diff.
 */
interface TestBlock {
  readonly uid: string;
  readonly content?: string;
  readonly metadata?: Record<string, unknown>;
  readonly diff?: DiffType;
  readonly changed?: string;
}

describe("the parsing stage", () => {
  it("parses the blocks whose text or metadata are new", async () => {
    const { parsed, metadata } = await parseBlocks([
      { uid: "added", content: "*a*" },
      { uid: "rewritten", diff: "modified", changed: "content" },
      { uid: "illustrated", diff: "modified", changed: "metadata" },
      { uid: "moved", diff: "modified", changed: "container" },
      { uid: "same", diff: "unchanged" },
    ]);
    // A block that only moved to another container keeps its earlier annotations, so it is skipped
    // like an unchanged one. The order of the keys is the order in which the rows were written.
    expect([...parsed.keys()]).toEqual(["added", "rewritten", "illustrated"]);
    expect(parsed.get("added")).toMatchObject({ text: "\uFFFCa", marks: [{ type: "emphasis" }] });
    expect(metadata).toMatchObject({ annotatedCount: 3, errorCount: 0, totalProcessed: 3 });
  });

  it("gets through more blocks than fit one page", async () => {
    const blocks = Array.from({ length: 1201 }, (_, index) => ({ uid: `b${index}`, content: `${index}` }));
    const { parsed, metadata } = await parseBlocks(blocks);
    // The map counts different blocks and the total counts parsings, so together they reveal a
    // block lost between two pages as well as one read twice.
    expect(parsed.size).toBe(1201);
    expect(metadata.totalProcessed).toBe(1201);
  });

  it("keeps a block that can't be parsed as plain text, and goes on", async () => {
    // Kept before the spy takes its place: looked up inside the mock, the function would be the
    // mock again and call itself without end.
    const parseByDatasource = ContentParser.parseByDatasource;
    vi.spyOn(ContentParser, "parseByDatasource").mockImplementation((content, ...others) => {
      if (content === "*bad*") throw new Error("broken");
      return parseByDatasource(content, ...others);
    });
    const { parsed, metadata, context } = await parseBlocks([
      { uid: "bad", content: "*bad*" },
      { uid: "good", content: "*good*" },
    ]);
    // The asterisks are still there and no marks exist, which shows that the fallback took the
    // text literally.
    expect(parsed.get("bad")).toMatchObject({
      text: "\uFFFC*bad*",
      blocks: [{ type: "paragraph" }],
      marks: [],
    });
    expect(parsed.get("good")).toMatchObject({ text: "\uFFFCgood" });
    // The failed block counts in the total but not as annotated, hence 1 and 1 of 2.
    expect(metadata).toMatchObject({
      annotatedCount: 1,
      errorCount: 1,
      totalProcessed: 2,
      diagnostics: { sampleIssues: [{ sourceUid: "bad", message: "broken" }] },
    });
    expect(context.warnings).toMatchObject([{ stage: "parsing", code: "BLOCK_PARSE_FAILED" }]);
  });

  it("reads documents inside other sources as what they are, and raw texts as they are", async () => {
    const parse = vi.spyOn(ContentParser, "parseByDatasource");
    await parseBlocks([
      { uid: "a", metadata: { processed_data: { parserDatasource: "word" } } },
      { uid: "b", metadata: { processed_data: { contentType: "raw" } } },
      { uid: "c" },
    ]);
    // The first two blocks name their own way of reading in processed_data. The third doesn't, so
    // it falls back to the data source of the import.
    expect(parse.mock.calls.map(([, datasource]) => datasource)).toEqual(["word", "plain-text", "markdown"]);
    // The stage adds the datastoreId to the metadata before parsing, although block "c" was stored
    // without any.
    expect(parse.mock.calls[2]?.[2]).toMatchObject({ datastoreId: 7 });
  });
});

/**
 * Blocks must be in new_state and their differences in diff_result before the stage runs, since it
 * joins the two tables by source_uid.
 */
async function parseBlocks(blocks: readonly TestBlock[]) {
  const tempDb = new TempDatabase({ importId: "i", dbPath: join(tempFolder(), "import.db") });
  await tempDb.initialize();
  // Registered with the running test, so the database is closed even if an expectation fails.
  onTestFinished(() => tempDb.close());
  const date = new Date(0);
  await tempDb.insertNewStateBlocksBatch(
    blocks.map(({ uid, content = uid, metadata }, sequence) =>
      toTempDbBlock({
        source_uid: uid,
        content,
        ctime: date,
        mtime: date,
        structure_type: "sequence",
        is_boundary: false,
        is_entry: false,
        container: null,
        sequence,
        ...(metadata && { metadata }),
      }),
    ),
  );
  for (const { uid, diff = "added", changed } of blocks) {
    // Written in the shape that the stage's query takes apart with json_each, where it reads
    // "property" from each entry.
    const changes = changed ? [{ property: changed, oldValue: null, newValue: null }] : [];
    tempDb.run("INSERT INTO diff_result VALUES (?, ?, ?)", uid, diff, JSON.stringify(changes));
  }
  const ignore = () => {};
  // Holds just what the stage needs, with a silent logger, hence the cast.
  const context = new PipelineContext({
    tempDb,
    cancellationToken: new CancellationToken(),
    logger: { debug: ignore, info: ignore, warn: ignore, error: ignore },
  } as unknown as PipelineContextOptions);
  // Both refs have to be set before execute, as they are read anew for each block.
  context.setRef("datastoreId", 7);
  context.setRef("datasourceName", "markdown");
  await new ParsingStage().execute(context);
  // The rowid follows the order of insertion, so tests can also check in which order blocks were
  // parsed.
  const rows = tempDb.all<{ uid: string; json: string }>(
    "SELECT source_uid AS uid, offset_content AS json FROM parsed ORDER BY rowid",
  );
  return {
    context,
    parsed: new Map(rows.map(({ uid, json }) => [uid, JSON.parse(json)])),
    metadata: context.getStageMetadata<ParsingMetadata>("parsing")!,
  };
}
