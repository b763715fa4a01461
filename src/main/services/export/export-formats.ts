import type { z } from "zod";
import type { exportFormatSchema } from "../../../../shared/exports/export-requests.ts";

/** The formats that people choose from. More can be asked for. */
export const LISTED_FORMATS: readonly z.infer<typeof exportFormatSchema>[] = [
  {
    id: "markdown",
    name: "Markdown",
    description: "Export as Markdown files with optional frontmatter",
    fileExtension: ".md",
    supportsMetadata: true,
    supportsHierarchy: true,
  },
  {
    id: "csv",
    name: "CSV",
    description: "Export raw normalized block rows as CSV",
    fileExtension: ".csv",
    supportsMetadata: false,
    supportsHierarchy: false,
  },
];
