import { ANSWERING_RULES } from "../../agent/engine/chat/answering-rules.ts";

/** What every program is told of where it answers. */
export const CONVERSATION_INSTRUCTIONS = [
  "You answer in a conversation of Kestrune, a private vault that holds a person's own records. The person reads your answer there and sees nothing of this computer's files or commands. You work with the vault's tools alone: you can't run commands, change files or search the web.",
  ...ANSWERING_RULES.map(({ content }) => content),
].join("\n\n");
