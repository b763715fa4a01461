import { z } from "zod";
import type { ExportCounts, Recognition, SortedExports } from "../../../../../shared/imports/recognition.ts";
import { getExportFileThreads } from "../archives/export-file-threads.ts";

const PathsSchema = z.array(z.string().min(1)).max(10_000);
const RecognitionSchema = z.object({ paths: PathsSchema, kind: z.string() });
const SortingSchema = z.object({ paths: PathsSchema });

/** Answers a `RecognitionRequest`. */
export const recogniseInThread = (request: unknown): Promise<Recognition> =>
  getExportFileThreads().run("recognise", RecognitionSchema.parse(request));

/** Answers a `RecognitionRequest`, too. */
export const countInThread = (request: unknown): Promise<ExportCounts> =>
  getExportFileThreads().run("countExport", RecognitionSchema.parse(request));

/** Says of everything that was chosen together what it is. */
export const sortOutInThread = (request: unknown): Promise<SortedExports> =>
  getExportFileThreads().run("sortOut", SortingSchema.parse(request).paths);
