import { z } from "zod";

const MODES = [
  "retrieval-list.v1",
  "classification-input.v1",
  "extraction-input.v1",
  "comparison-table.v1",
  "timeline.v1",
  "raw-json.v1",
  "citation-card.v1",
  "record-card.v1",
] as const;
/** The form in which a model reads the sources. */
export type ProjectionMode = (typeof MODES)[number];

const TASKS = [
  "select-sources",
  "classify",
  "extract",
  "compare",
  "rank",
  "timeline",
  "transform-structured-data",
  "answer-question",
  "summarize",
  "generate-report",
] as const;
/** What a model is to do with the sources. */
export type ProjectionTask = (typeof TASKS)[number];

const DEFAULT_MODES: Readonly<Record<ProjectionTask, ProjectionMode>> = {
  "select-sources": "retrieval-list.v1",
  classify: "classification-input.v1",
  extract: "extraction-input.v1",
  compare: "comparison-table.v1",
  rank: "comparison-table.v1",
  timeline: "timeline.v1",
  "transform-structured-data": "raw-json.v1",
  "answer-question": "citation-card.v1",
  summarize: "citation-card.v1",
  "generate-report": "citation-card.v1",
};

const CitationPolicySchema = z.object({
  handlePrefix: z.string().default("S"),
  exposeCanonicalBlockIdToModel: z.boolean().default(false),
  exposeUriToModel: z.boolean().default(false),
});

const MetadataPolicySchema = z.object({
  includeTitle: z.boolean().default(true),
  includeDate: z.enum(["none", "full"]).default("full"),
  includeAuthor: z.boolean().default(true),
  includeSourceApp: z.boolean().default(true),
  includeInternalFields: z.boolean().default(false),
});

const ContentPolicySchema = z.object({
  contentMode: z.enum(["full", "excerpt"]).default("full"),
  maxCharsPerSource: z.int().positive().default(2000),
  escapeDelimiters: z.boolean().default(true),
});

export const ProjectionRequestSchema = z.object({
  task: z.enum(TASKS),
  mode: z.enum(MODES).default("citation-card.v1"),
  tokenBudget: z.int().positive().default(6000),
  citationPolicy: CitationPolicySchema.prefault({}),
  metadataPolicy: MetadataPolicySchema.prefault({}),
  contentPolicy: ContentPolicySchema.prefault({}),
});
export type ProjectionRequest = z.output<typeof ProjectionRequestSchema>;
export type ProjectionOptions = Omit<z.input<typeof ProjectionRequestSchema>, "task">;

export function defaultProjectionMode(task: ProjectionTask): ProjectionMode {
  return DEFAULT_MODES[task];
}

/** Fails when the options are invalid. */
export function buildProjectionRequest(
  task: ProjectionTask,
  options: ProjectionOptions = {},
): ProjectionRequest {
  const mode = options.mode ?? defaultProjectionMode(task);
  return ProjectionRequestSchema.parse({ ...options, task, mode });
}
