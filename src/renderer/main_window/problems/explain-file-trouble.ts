/** Why something failed, and what the user can do now. */
export interface Explanation {
  readonly reason: string;
  readonly remedy?: string;
}

/** How the system tells it: "EPERM: operation not permitted, mkdir '/vaults/mine'". A drive may be called "Ann's". */
const TROUBLE = /\b(E[A-Z]{2,}): [^,:'"]+, (\w+)(?: '((?:[^']|'\b)*)')?(?: -> '((?:[^']|'\b)*)')?/;

/** How an import tells that what it reads is gone. */
const SOURCE_IS_GONE = /^Import source (?:not found|no longer exists): (.+)$/;

/** How an import tells that it can't write to the vault's folder, before it begins. */
const FOLDER_IS_CLOSED = /^Preflight permission probe failed at "(.+?)": .+$/s;

/** What the application keeps for itself in the folder of a vault. Its names tell people nothing. */
const WITHIN_VAULT = /[/\\](?:datastores[/\\][\da-f-]{36}|\.import-staging)(?:[/\\].*)?$/;

const TASKS: Readonly<Record<string, string>> = {
  mkdir: "create",
  open: "open",
  scandir: "look into",
  opendir: "look into",
  unlink: "delete",
  rm: "delete",
  rmdir: "delete",
  rename: "move",
};

type Explain = (thing: string, task: string) => Explanation;

const notAllowed: Explain = (thing, task) => ({
  reason: `Kestrune is not allowed to ${task} ${thing}.`,
  remedy:
    task === "create"
      ? "Allow it to write to the folder around it, or choose another place."
      : "Allow it to read and write there, or choose another place.",
});
const full: Explain = () => ({ reason: "The drive is full.", remedy: "Make room on it, then try again." });
const tooManyOpen: Explain = () => ({
  reason: "Too many files are open on this computer.",
  remedy: "Close other programs, then try again.",
});
const inUse: Explain = (thing) => ({
  reason: `Another program is using ${thing}.`,
  remedy: "Close that program, then try again.",
});
const silent: Explain = () => ({
  reason: "The drive does not answer.",
  remedy: "Check that it is connected, then try again.",
});
const other: Explain = (thing, task) => ({
  reason: `Kestrune could not ${task} ${thing}.`,
  remedy: "Try again. If that doesn’t help, its log says more.",
});

const BY_CODE: Readonly<Record<string, Explain>> = {
  EACCES: notAllowed,
  EPERM: notAllowed,
  ENOSPC: full,
  EDQUOT: full,
  EMFILE: tooManyOpen,
  ENFILE: tooManyOpen,
  EBUSY: inUse,
  ETXTBSY: inUse,
  EROFS: (thing) => ({
    reason: `Nothing can be written to the drive of ${thing}.`,
    remedy: "Choose another place.",
  }),
  ENOENT: (thing) => ({
    reason: `${startSentence(thing)} is not there any more.`,
    remedy: "It may have been moved or deleted.",
  }),
  EEXIST: (thing) => ({
    reason: `${startSentence(thing)} exists already.`,
    remedy: "Move or rename it, or choose another name.",
  }),
  ENOTEMPTY: (thing) => ({
    reason: `${startSentence(thing)} still holds files.`,
    remedy: "Empty it, or choose another folder.",
  }),
  ENOTDIR: (thing) => ({ reason: `A part of ${thing} is no folder.`, remedy: "Choose another folder." }),
  EISDIR: (thing) => ({ reason: `${startSentence(thing)} is a folder.`, remedy: "Choose a file." }),
  ENAMETOOLONG: (thing) => ({
    reason: `The name of ${thing} is too long.`,
    remedy: "Choose a shorter one, or a place with a shorter path.",
  }),
  EIO: silent,
  ENODEV: silent,
  ENXIO: silent,
  ESTALE: silent,
  ENOTCONN: silent,
};
const DENIALS: readonly string[] = ["EACCES", "EPERM", "EROFS"];

interface Told {
  readonly pattern: RegExp;
  readonly explain: (match: RegExpExecArray) => Explanation;
}

/** The first that fits a message explains it. */
const WAYS_TO_TELL: readonly Told[] = [
  { pattern: SOURCE_IS_GONE, explain: ([, path]) => BY_CODE.ENOENT!(`“${path}”`, "open") },
  { pattern: FOLDER_IS_CLOSED, explain: ([, path]) => explainTrouble("EACCES", "open", path) },
  {
    pattern: TROUBLE,
    // What is moved is there mostly: the trouble lies where it should go.
    explain: ([, code = "", task = "", path, target]) =>
      explainTrouble(code, task, code === "ENOENT" ? path : (target ?? path)),
  },
];

/** For messages in which the system says what is wrong with a file or folder; nothing for others. */
export const explainFileTrouble = (message: string): Explanation | undefined =>
  findTrouble(message)?.explanation;

/** The same text, with the system's own words in it replaced by plain ones. */
export function inPlainWords(message: string): string {
  const trouble = findTrouble(message);
  if (!trouble) return message;
  const { reason, remedy = "" } = trouble.explanation;
  return message.replace(trouble.words, () => `${reason} ${remedy}`.trim()).replace(/\.\.$/, ".");
}

function findTrouble(message: string) {
  for (const { pattern, explain } of WAYS_TO_TELL) {
    const match = pattern.exec(message);
    if (match) return { words: match[0], explanation: explain(match) };
  }
  return undefined;
}

function explainTrouble(code: string, task: string, path: string | undefined): Explanation {
  const vault = path?.replace(WITHIN_VAULT, "");
  if (vault !== path && DENIALS.includes(code)) {
    return {
      reason: `Kestrune can’t read and write in “${vault}”, where this vault keeps its files.`,
      remedy: "Allow it to, or move the vault to another folder.",
    };
  }
  return (BY_CODE[code] ?? other)(vault ? `“${vault}”` : "the file or folder", TASKS[task] ?? "use");
}

const startSentence = (thing: string) => thing.charAt(0).toUpperCase() + thing.slice(1);
