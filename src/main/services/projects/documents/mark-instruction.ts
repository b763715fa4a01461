import { INSTRUCTION_SUBTYPE, isInstruction } from "../../../../../shared/projects/is-instruction.ts";
import { describeParagraph } from "./describe-paragraph.ts";

type Metadata = Readonly<Record<string, unknown>>;

/** The metadata of a paragraph with this markdown, as an instruction for the project's assistant or as none. */
export function markInstruction(metadata: Metadata, markdown: string, isMarked: boolean): Metadata {
  if (isInstruction(metadata) === isMarked) return metadata;
  const { entity } = describeParagraph(markdown);
  return { ...metadata, entity: isMarked ? { ...entity, subtype: INSTRUCTION_SUBTYPE } : entity };
}
