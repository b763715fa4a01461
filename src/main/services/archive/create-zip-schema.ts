import { z } from "zod";

export const CreateZipInputSchema = z.object({
  sources: z
    .array(
      z.discriminatedUnion("type", [
        z.object({ type: z.literal("file"), path: z.string() }),
        z.object({
          type: z.literal("directory"),
          path: z.string(),
          destPath: z.string().optional().describe("The folder's name inside the archive"),
        }),
      ]),
    )
    .min(1),
  outputPath: z.string().min(1),
  overwriteExisting: z.boolean().default(false),
  format: z.enum(["zip", "tar"]).default("zip"),
  compressionLevel: z.int().min(0).max(9).default(9),
  baseDir: z.string().optional().describe("Entries are named relative to this folder"),
  excludeGlobs: z
    .array(z.string())
    .optional()
    .describe("A pattern without a slash is compared with file names, others with whole entry names"),
});

export const CreateZipOutputSchema = z.object({
  outputPath: z.string(),
  byteCount: z.int(),
  fileCount: z.int(),
  contentHashPrefix: z.string(),
  durationMs: z.number(),
  warnings: z.array(z.string()),
});

export type CreateZipInput = z.infer<typeof CreateZipInputSchema>;
export type CreateZipOutput = z.infer<typeof CreateZipOutputSchema>;
export type ZipSource = CreateZipInput["sources"][number];
