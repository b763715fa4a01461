interface NoteTraits {
  readonly hasFormatting: boolean;
  readonly hasMedia: boolean;
  readonly isLocked: boolean;
}

/** The first that holds counts. */
const VARIANT_MATCHERS: readonly (readonly [variant: string, holds: (note: NoteTraits) => boolean])[] = [
  ["note-with-media", ({ hasMedia }) => hasMedia],
  ["note-locked", ({ isLocked }) => isLocked],
  ["note-with-formatting", ({ hasFormatting }) => hasFormatting],
];

export const AppleNotesVariantDetector = {
  /** The text of the note decides nothing. */
  detect(_content: string, hasFormatting: boolean, hasMedia: boolean, isLocked = false): string {
    const note = { hasFormatting, hasMedia, isLocked };
    return VARIANT_MATCHERS.find(([, holds]) => holds(note))?.[0] ?? "note-plain";
  },
} as const;
