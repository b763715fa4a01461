import { messageOf } from "../../../../../libs/message-of.ts";
import { DataTransformer, type TransformedGraph } from "./data-transformer.ts";
import { DatabaseReconstructor, type ReconstructedGraph } from "./database-reconstructor.ts";
import { openDebugLog } from "./debug-log.ts";
import { decodeMsgpack, type RoamDocument } from "./decode-msgpack.ts";

export type ProcessingPhase = "decode" | "reconstruct" | "transform" | "complete";
export type ProgressReport = (phase: ProcessingPhase, message: string) => void;

export interface ProcessedGraph {
  readonly decodedData: RoamDocument;
  readonly reconstructedData: ReconstructedGraph;
  readonly transformedData: TransformedGraph;
}

interface FileReader {
  readFileToBuffer(path: string): Promise<Uint8Array>;
}

const debug = openDebugLog("DEBUG_ROAM_PROCESSOR", "[Roam Processor]:");

/** Reads a graph from its backup in MessagePack. */
export class DataProcessor {
  readonly #fileReader: FileReader;
  readonly #reconstructor = new DatabaseReconstructor();
  readonly #transformer = new DataTransformer();

  constructor(fileReader: FileReader) {
    this.#fileReader = fileReader;
  }

  async processFile(path: string, onProgress?: ProgressReport): Promise<ProcessedGraph> {
    try {
      onProgress?.("decode", "Reading msgpack file");
      const bytes = await this.#fileReader.readFileToBuffer(path);
      return this.#process(bytes, onProgress, {
        reconstruct: "Reconstructing entities from EAVT tuples",
        transform: "Transforming entities to blocks",
      });
    } catch (error) {
      throw explainFailure("file", error);
    }
  }

  processBuffer(bytes: Uint8Array, onProgress?: ProgressReport): ProcessedGraph {
    try {
      return this.#process(bytes, onProgress, {
        reconstruct: "Reconstructing entities",
        transform: "Transforming to blocks",
      });
    } catch (error) {
      throw explainFailure("buffer", error);
    }
  }

  getParentChildRelationships(): ReadonlyMap<string, readonly string[]> {
    return this.#reconstructor.getParentChildRelationships();
  }

  #process(
    bytes: Uint8Array,
    onProgress: ProgressReport | undefined,
    messages: Readonly<Record<"reconstruct" | "transform", string>>,
  ): ProcessedGraph {
    debug?.(`Decoding ${bytes.length} bytes`);
    onProgress?.("decode", "Decoding msgpack data");
    const decodedData = decodeMsgpack(bytes);
    onProgress?.("reconstruct", messages.reconstruct);
    const reconstructedData = this.#reconstructor.reconstruct(decodedData);
    onProgress?.("transform", messages.transform);
    const transformedData = this.#transformer.transformDatabase(reconstructedData);
    onProgress?.("complete", "Processing complete");
    return { decodedData, reconstructedData, transformedData };
  }
}

function explainFailure(source: "file" | "buffer", error: unknown): Error {
  const message = messageOf(error) || "Unknown error";
  debug?.(message);
  return new Error(`Failed to process msgpack ${source}: ${message}`, { cause: error });
}
