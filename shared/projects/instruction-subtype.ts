/**
 * The entity subtype of those paragraphs of a project's main document that its assistant is to follow in every
 * conversation.
 */
export const INSTRUCTION_SUBTYPE = "instruction";
