import { beginningToRead } from "../../../libs/beginning-of.ts";

/** Whether whoever reads has a tool, by the id of its action. */
export type HasTool = (actionId: string) => boolean;

/** To be said expressly where no tool of the reader gives the rest. */
export const NOTHING_READS_ON = "nothing-reads-on" as const;

/** How the reader gets the rest: such as by "vault.getDocument" with "rootId 152". */
export type ReadsOn = { readonly tool: string; readonly input: string } | typeof NOTHING_READS_ON;

export interface PartToTell {
  /** How many characters of a text, or texts of a list. What is said of the rest doesn't count. */
  readonly most?: number;
  /** Whether there is more than has come here, or a text of the list is only an excerpt. */
  readonly goesOn?: boolean;
  readonly readsOn: ReadsOn;
}

/**
 * Whatever a model reads is shortened here, so that it never takes a part for the whole. A text that is cut ends with how
 * to read the rest; of a list, that is the last item:
 *
 *     tellPart(text, { most: 2000, readsOn: readOnBy(hasTool, "vault.getDocument", `rootId ${id}`) });
 *
 * Not every conversation has every tool: a project's assistant has few, and people take some away from others. `hasTool` is
 * what `AnswerForModels.project` gets beside the answer, and the `hasTool` of a run's `RunTools`. What runs in a thread is
 * told by its caller what reads on.
 */
export function tellPart(text: string, part: PartToTell): string;
export function tellPart(texts: readonly string[], part: PartToTell): readonly string[];
export function tellPart(
  whole: string | readonly string[],
  { most = Number.POSITIVE_INFINITY, goesOn = false, readsOn }: PartToTell,
): string | readonly string[] {
  if (whole.length <= most && !goesOn) return whole;
  const rest = tellRest(readsOn);
  if (typeof whole !== "string") return [...whole.slice(0, most), rest];
  return [beginningToRead(whole, most), rest].filter(Boolean).join("\n\n");
}

export function readOnBy(hasTool: HasTool, tool: string, input: string): ReadsOn {
  return hasTool(tool) ? { tool, input } : NOTHING_READS_ON;
}

function tellRest(readsOn: ReadsOn): string {
  if (readsOn === NOTHING_READS_ON) return "[Only a part stands here.]";
  return `[Only a part stands here. To read the rest: ${readsOn.tool}, ${readsOn.input}.]`;
}
