/** How much of a project's own texts enters one turn, in characters. Longer texts are cut. */
export const PROJECT_TEXT_BOUNDS = {
  instructionNote: 5000,
  allInstructionNotes: 20_000,
  additionalDocument: 4000,
  allAdditionalDocuments: 20_000,
} as const;
