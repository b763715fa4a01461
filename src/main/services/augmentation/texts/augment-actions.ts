import { z } from "zod";
import type { WordsForPeople } from "../../action-registry/action-definition.ts";
import type { UtilityTaskKind } from "../../local-models/utility/utility-tasks.ts";

/** An action that derives a text from each of the chosen blocks. */
export interface AugmentationDescriptor {
  readonly actionId: string;
  readonly name: string;
  readonly description: string;
  readonly forPeople?: WordsForPeople;
  /** What its texts are stored as. A block has at most one of each subtype and variant. */
  readonly entitySubtype: string;
  readonly entityVariant: string;
  readonly tags: readonly string[];
  /** What the language models do for it. Nothing in this application can read pictures or transcribe sound. */
  readonly task?: Extract<UtilityTaskKind, "summarize" | "translate">;
}

export const SUMMARIZE_ACTION_ID = "augment.summarize";
/** Summaries written on the internet take long and cost money: they are made in the background and kept. */
export const REMOTE_SUMMARIZE_DURABLE_WORK_ID = "augment.summarize.remote";

export const AUGMENTATION_DESCRIPTORS: readonly AugmentationDescriptor[] = [
  {
    actionId: SUMMARIZE_ACTION_ID,
    name: "Summarize Block",
    description:
      "Write a short summary of each block. The text is handed back; augment.promote keeps it in the vault.",
    forPeople: {
      name: "Sum up entries",
      purpose: "Have the model that you have chosen write short summaries",
      deed: "Summed up",
    },
    entitySubtype: "summary",
    entityVariant: "local-gguf-utility-v1",
    tags: ["summary"],
    task: "summarize",
  },
  {
    actionId: "augment.translate",
    name: "Translate Block",
    description:
      "Translate each block into English in the background, and keep the translations in the vault.",
    forPeople: {
      name: "Translate entries",
      purpose: "Have the model that you have chosen translate them into English, and store that",
      deed: "Translated",
    },
    entitySubtype: "translation",
    entityVariant: "local-gguf-utility-v1",
    tags: ["translation"],
    task: "translate",
  },
  {
    actionId: "augment.ocr",
    name: "Read Text in Pictures",
    description: "Read the text in the picture of each block. No engine for it is installed.",
    entitySubtype: "ocr",
    entityVariant: "ocr-v1",
    tags: ["ocr", "resource"],
  },
  {
    actionId: "augment.transcribe",
    name: "Transcribe Recording",
    description: "Write down what is said in the recording of each block. No engine for it is installed.",
    entitySubtype: "transcription",
    entityVariant: "transcription-v1",
    tags: ["transcription", "resource"],
  },
];

export function findAugmentationDescriptor(actionId: string): AugmentationDescriptor | undefined {
  return AUGMENTATION_DESCRIPTORS.find((descriptor) => descriptor.actionId === actionId);
}

export const toDescriptorId = (workId: string): string =>
  workId === REMOTE_SUMMARIZE_DURABLE_WORK_ID ? SUMMARIZE_ACTION_ID : workId;

const MOST_BLOCKS = 500;

export const AugmentInputSchema = z.object({
  blockIds: z
    .array(z.int().positive())
    .max(MOST_BLOCKS)
    .readonly()
    .describe("The ids of the blocks in the active vault, as searches give them"),
  options: z
    .object({
      persistDerived: z.boolean().optional().describe("Also keep texts that are only handed back otherwise"),
    })
    .optional(),
});
export type AugmentInput = z.infer<typeof AugmentInputSchema>;

export const COVERS_BEGINNING = "This covers only the beginning of the entry.";

const AugmentedBlockResultSchema = z.object({
  sourceBlockId: z.int(),
  /** 0 when nothing was written. */
  augmentationBlockId: z.int(),
  status: z.enum(["created", "updated", "skipped", "failed"]),
  reason: z.string().optional(),
  outputText: z.string().optional(),
  /** What whoever reads the text should know. */
  note: z.string().optional(),
});
export type AugmentedBlockResult = Readonly<z.infer<typeof AugmentedBlockResultSchema>>;

export const AugmentOutputSchema = z.object({
  /** Empty while the work goes on in the background. */
  augmentedBlocks: z.array(AugmentedBlockResultSchema).readonly(),
  /** Under which such work can be followed and cancelled. */
  jobId: z.string().optional(),
  /** What is to be known of the texts before they are there. */
  note: z.string().optional(),
});
export type AugmentOutput = z.infer<typeof AugmentOutputSchema>;
