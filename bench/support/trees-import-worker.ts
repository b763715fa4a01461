// The application's import worker, which also knows the data source of `bench/import.ts`.
import { createReadStream } from "node:fs";
import { createInterface } from "node:readline";
import { AbstractBasePlugin } from "../../src/main/features/import-v2/framework/abstract-base-plugin.ts";
import type {
  PluginContext,
  PluginInput,
} from "../../src/main/features/import-v2/framework/plugin-context.ts";
import { getV2PluginRegistry } from "../../src/main/features/import-v2/pipeline/v2-plugin-registry.ts";
import importWorker from "../../src/workers/import-worker.ts";
import { parentOf, type SourceTree } from "./source-trees.ts";

/** Reads tree by tree, as importers of large sources do. */
class TreesPlugin extends AbstractBasePlugin<string, string> {
  readonly id = "trees";
  readonly name = "Trees";
  readonly supportedTypes = ["jsonl"];
  readonly supportsDirectory = false;

  /**
   * Hands on just the path, so the content is first read in `transform`. A source of another type,
   * such as a directory, ends here with an error.
   */
  async extract({ importInput: { source } }: PluginInput): Promise<string> {
    if (source.type !== "file") throw new Error(`Not a file: ${source.type}`);
    return source.path;
  }

  async load(path: string): Promise<string> {
    return path;
  }

  /**
   * The file holds one JSON tree per line. Each flush is awaited before the next line is parsed,
   * so the blocks of one tree at a time are built here, and nothing is left to return but an empty
   * list.
   */
  async transform(path: string, context: PluginContext): Promise<[]> {
    for await (const line of createInterface({ input: createReadStream(path) })) {
      const tree: SourceTree = JSON.parse(line);
      await this.flushBlocksToTempDb(this.#toBlocks(tree), context);
    }
    return [];
  }

  override async getReadParts() {
    return [{ rootsFrom: "" }];
  }

  async finalize(): Promise<Record<string, unknown>> {
    return {};
  }

  /**
   * A block's id is the tree's uid with the position of its text, and a container is named by the
   * same pattern, so the two templates must stay alike. If `parentOf(3)` is 1, the text at 3 of
   * tree `t` becomes `t-3` inside `t-1`. A text without a parent is the note, and is its title
   * too.
   */
  #toBlocks({ uid, time, texts }: SourceTree) {
    const date = new Date(time);
    return texts.map((text, index) => {
      const parent = parentOf(index);
      const isNote = parent === undefined;
      return this.createBlock(`${uid}-${index}`, text, {
        ctime: date,
        mtime: date,
        sequence: index,
        container: isNote ? null : `${uid}-${parent}`,
        metadata: {
          entity: { type: isNote ? "Note" : "Paragraph", properties: isNote ? { title: text } : {} },
          processed_data: { parserDatasource: "markdown" },
        },
      });
    });
  }
}

/**
 * Runs as the module loads, so that the source is registered before an importer of this module
 * gets the worker.
 */
const registry = getV2PluginRegistry();
registry.initialize();
registry.register({ id: "trees", create: () => new TreesPlugin(), datasourceNames: ["trees"] });

export default importWorker;
