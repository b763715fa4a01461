/**
 * Turns the reason for which a model file was refused into a sentence that says what to do. The
 * table is searched from top to bottom and the first pattern that fits wins, so its order is part
 * of the logic: "failed to read header: ENOENT" says that the file is gone, because ENOENT stands
 * above the row for unreadable files. The first row fits only a whole reason, while the others
 * look for a part of it, and upper and lower case count. A reason that no row knows gets a general
 * answer.
 */
const OF_KESTRUNE = "It could not be chosen. The reason stands in Kestrune’s log.";

/** The checks' reasons, in words that say what to do. The first that fits tells it. */
const REASONS: readonly (readonly [RegExp, string])[] = [
  [
    /^(dialog failed|persist failed|invalid payload|missing userId|active user unavailable|user mismatch)$/,
    OF_KESTRUNE,
  ],
  [/does not resolve|stat failed|ENOENT/, "The file is not there any more."],
  [/failed to read header|EACCES|EPERM|EIO/, "Kestrune can’t read this file. Check that you may open it."],
  [/unsupported GGUF version/, "This file is in a version of the GGUF format that Kestrune doesn’t know."],
  [
    /must be \.gguf|not a regular file|too small|magic header/,
    "This file holds no model in the GGUF format. Look for one whose name ends in “.gguf”.",
  ],
  [/unexpected end of file/, "A part of this file is missing. Download it again."],
  [
    /does not tell a Gemma 4/,
    "This is no Gemma 4 that can chat. Its name must say so, as “gemma-4-e4b-it.gguf” does.",
  ],
  [
    /Gemma 4 GGUFs are not supported/,
    "Gemma 4 is too large for small tasks. Choose it for chats instead, and take a small Qwen or Mistral here.",
  ],
  [
    /GGUFs are not enabled|Unknown GGUF architecture|utility prompt template|context length/,
    "Kestrune can’t use this kind of model for small tasks. Take a small Qwen or Mistral that can chat.",
  ],
  [
    /can't be used|GGUF_METADATA_PARSE_ERROR/,
    "The model in this file is damaged. Download it again, or take another one.",
  ],
];

/** Why a model's file was refused. */
export const explainModelFile = (reason: string): string =>
  REASONS.find(([pattern]) => pattern.test(reason))?.[1] ?? "Kestrune can’t use this file. Take another one.";
