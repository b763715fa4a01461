/**
 * Puts together the texts from which a model learns how to use the actions that write, edit, move
 * and delete workspace files. Each entry of `DESCRIPTIONS` gives only what is particular to its
 * action, and `describe` adds the rules and the output that they share. This happens once, while
 * the module loads: `describe` may stand below its use because function declarations are hoisted,
 * but the constants have to stand above.
 */
const OWN_PROJECT =
  "The project id can be left out. It must be that of the project this run is bound to: another project's workspace gives error 'project-scope-denied', and callers without a project are denied outright.";
const PATHS = "Paths are region-relative logical paths such as 'notes/plan.md', never absolute.";
/**
 * Only for the actions that take a body, write and edit.
 */
const CONTENT =
  "`content` is the whole body of the file. `encoding` is 'utf8' for text (the default) or 'base64' for arbitrary bytes.";
const OUTPUT =
  "Output: `{ vaultId, projectId, entry, error }`. `entry` carries the region-relative logical path only, never a place on the disk.";

/**
 * `input` goes without a full stop, since `describe` adds one, while the rules are whole sentences
 * that become list items as they are.
 */
interface ActionText {
  readonly does: string;
  readonly useWhen: readonly string[];
  readonly input: string;
  readonly rules: readonly string[];
  readonly isDestructive?: boolean;
  /** What the entry shows. */
  readonly entry: string;
}

/**
 * Belongs to edit and delete, which do away with text. A move leaves the content as it is and goes
 * without.
 */
const KEPT =
  "The vault keeps the present text first, except of files that it never reads, such as '.ssh/config'. Error 'present_text_not_kept': it is busy, and nothing was changed. Try again later.";
/**
 * Only the end of a sentence: whoever uses it puts the subject first, such as "The path" or
 * `fromPath`.
 */
const EXISTING = "must already be tracked, else the error is 'manifest_entry_missing'.";

/** What a model reads of the actions that change files of its project. */
export const DESCRIPTIONS = {
  write: describe({
    does: "Create a new file in YOUR project's agent workspace and return its entry.",
    useWhen: ["You want to keep a result, a draft or notes as a file.", "The file does not exist yet."],
    input: "`projectId`, `path`, `content`, `encoding`, `mimeType`",
    rules: [CONTENT, "Nothing may exist at the path yet, else the error is 'write_failed'."],
    entry: "It names the new file.",
  }),
  edit: describe({
    does: "Replace the content of an existing file in YOUR project's agent workspace and return its entry.",
    useWhen: ["You want to change or extend a file that is already there."],
    input: "`projectId`, `path`, `content`, `encoding`",
    rules: [
      `${CONTENT} It replaces what was there, so send the parts that stay as well.`,
      `The path ${EXISTING}`,
      KEPT,
    ],
    entry: "It names the changed file.",
  }),
  move: describe({
    does: "Move or rename a file within YOUR project's agent workspace and return its entry.",
    useWhen: ["A file should have another name or lie in another folder."],
    input: "`projectId`, `fromPath`, `toPath`",
    rules: [
      `\`fromPath\` ${EXISTING}`,
      "Nothing may exist at `toPath` yet, else the error is 'write_failed'. Missing folders are created.",
    ],
    entry: "It shows the new path.",
  }),
  delete: describe({
    does: "Delete a file from YOUR project's agent workspace and return its revoked entry.",
    useWhen: ["A file is no longer needed."],
    input: "`projectId`, `path`",
    rules: [`The path ${EXISTING}`, KEPT],
    isDestructive: true,
    entry: "It is the revoked entry, with `entry.revoked` true.",
  }),
} as const;

/**
 * Sections are parted by blank lines, and the shared rules come before the action's own. Without
 * `isDestructive` the sentence reads "a governed write", with it "a governed DESTRUCTIVE write".
 */
function describe({ does, useWhen, input, rules, isDestructive, entry }: ActionText): string {
  return [
    does,
    ["Use when:", ...useWhen.map((occasion) => `- ${occasion}`)].join("\n"),
    [`Input: ${input}.`, ...[OWN_PROJECT, PATHS, ...rules].map((rule) => `- ${rule}`)].join("\n"),
    `This is a governed ${isDestructive ? "DESTRUCTIVE " : ""}write: a human approves it before it runs.`,
    `${OUTPUT} ${entry} \`error\` is null on success, or a stable reason.`,
  ].join("\n\n");
}
