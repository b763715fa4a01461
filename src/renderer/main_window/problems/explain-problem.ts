/*
 * Turns a caught failure into a reason and, where there is one, a remedy that people can act on.
 * An error code is the surest sign and is looked at first, then the error's class, then its
 * message: words quoted from a model service, trouble with a file, and at last a table of
 * patterns. A message that nothing recognizes is shown as it is. Nothing here keeps state, so the
 * same error gets the same answer each time, but the order of the steps and of the table decides
 * which answer that is.
 */
import { DATASTORE_OPERATION_IN_PROGRESS_ERROR_CODE } from "../../../../shared/channels/datastore.ts";
import { SCOPE_WIDENING_REQUIRES_CONFIRMATION } from "../../../../shared/channels/projects.ts";
import { RequestError } from "../bridge/request-error.ts";
import { type Explanation, explainFileTrouble } from "./explain-file-trouble.ts";

/**
 * Shared by several codes and by a message pattern, so that a part that didn't start is told alike
 * whether or not its failure carries a code.
 */
const PART_MISSING: Explanation = {
  reason: "A part of Kestrune is not running.",
  remedy: "Close Kestrune and open it again.",
};
/**
 * For failures that the user did nothing to cause, such as a bad sort column or a TypeError.
 */
const FAULT_OF_OURS: Explanation = {
  reason: "Kestrune has made a mistake here.",
  remedy: "Open it again. If that doesn’t help, its log says more.",
};

/**
 * For messages that name no cause, such as “Failed to save settings” or an empty one. Its pattern
 * spans the whole message and allows no colon, so “Failed to create vault: EPERM…” isn't swallowed
 * by it.
 */
const UNEXPLAINED: Explanation = { reason: "The reason stands in Kestrune’s log.", remedy: "Try again." };

/** For codes whose own message doesn't help people. */
const BY_CODE: Readonly<Record<string, Explanation>> = {
  [DATASTORE_OPERATION_IN_PROGRESS_ERROR_CODE]: {
    reason: "An import or a deletion is still working on it.",
    remedy: "Wait until that is done, or stop it under Imports, then try again.",
  },
  DELETION_PAUSED: {
    reason: "The deletion was interrupted.",
    remedy: "It goes on by itself when Kestrune is opened again.",
  },
  [SCOPE_WIDENING_REQUIRES_CONFIRMATION]: {
    reason: "A conversation of this project has begun meanwhile, and could see more.",
    remedy: "Save again to be asked about it.",
  },
  AUTH_ERROR: PART_MISSING,
  SERVICE_ERROR: PART_MISSING,
  SUBSYSTEM_NOT_INITIALIZED: PART_MISSING,
  SUBSYSTEM_INITIALIZATION_ERROR: PART_MISSING,
  IPC_HANDLER_NOT_FOUND: PART_MISSING,
  INVALID_FILTER_COLUMN: FAULT_OF_OURS,
  INVALID_SORT_COLUMN: FAULT_OF_OURS,
  UNSUPPORTED_FILTER_OPERATOR: FAULT_OF_OURS,
};

/** Says what to do already, whatever the words read like that it quotes. */
const QUOTES_MODEL_SERVICE = / reported: “.*”\. Try again, or choose another model\.$/;

/** Most failures have no code of their own. The first pattern that fits tells them. */
const BY_MESSAGE: readonly (readonly [RegExp, Explanation])[] = [
  [/^(Failed to [\w ]+|Unknown error)?$/, UNEXPLAINED],
  [
    /^There is no handler for the channel|\bnot (been )?initialized\b|infrastructure unavailable/i,
    PART_MISSING,
  ],
  [
    /^Validation failed$|^Invalid request\b|^Cannot (read|set) properties of|\bis not (a function|defined|iterable)\b/,
    FAULT_OF_OURS,
  ],
  [
    /^[\w.-]+ ended with \d+\.$|^Command failed: /,
    { reason: "Your system found no program for it.", remedy: "Choose one in its settings, then try again." },
  ],
  [
    // Where there is no keyring, one is asked for consent instead.
    /^OS-backed encryption is not available/,
    { reason: "The keyring is locked.", remedy: "Try again, and enter its password." },
  ],
  [
    /too long to translate inline|LOCAL_UTILITY_INPUT_TOO_LARGE/,
    {
      reason: "It is too long for the small model on this computer.",
      remedy: "Have a model of a service write it.",
    },
  ],
  [
    /^Rate limit exceeded/,
    { reason: "That was too much at once.", remedy: "Wait a moment, then try again." },
  ],
  [
    /\bapplication (is|quits)\b/,
    { reason: "Kestrune is closing.", remedy: "Open it again, then try again." },
  ],
  [
    /\b(ENOSPC|SQLITE_FULL)\b|disk is full/,
    { reason: "The drive is full.", remedy: "Make room on it, then try again." },
  ],
  [
    /\b(EBUSY|SQLITE_BUSY)\b|database is locked|another program is using/,
    { reason: "Another program is using the file.", remedy: "Close that program, then try again." },
  ],
  [
    /could not be brought up to date, so it stays closed/,
    { reason: "The vault could not be brought up to date.", remedy: "Nothing in it was changed." },
  ],
  [
    /the vault is being brought up to date/,
    { reason: "The vault is being brought up to date.", remedy: "That can take a few minutes." },
  ],
  [
    /\b(SQLITE_CORRUPT|SQLITE_NOTADB)\b|disk image is malformed|file is damaged/,
    { reason: "A file of Kestrune’s is damaged.", remedy: "Put it back from your backup." },
  ],
  [
    /\bEIO\b|SQLITE_IOERR|disk I\/O error|the disk failed/,
    { reason: "The drive does not answer.", remedy: "Check that it is connected, then try again." },
  ],
  [
    /\b(EACCES|EPERM|EROFS)\b|SQLITE_READONLY|^(No permission to|Permission denied)/,
    {
      reason: "Kestrune is not allowed to use this file or folder.",
      remedy: "Allow it to read and write there, or choose another place.",
    },
  ],
  [
    /^Destination is protected/,
    { reason: "This folder belongs to the operating system.", remedy: "Choose one of your own." },
  ],
  [
    /\bENOENT\b|^(File|Directory|Resource) not found/,
    { reason: "The file or folder is not there any more.", remedy: "It may have been moved or deleted." },
  ],
  [
    /^(Vault( database)? not found|No access to vault|Access denied to vault)/,
    { reason: "This vault is not there any more.", remedy: "Open another one under Vaults." },
  ],
  [/^No active vault/, { reason: "No vault is open.", remedy: "Open one under Vaults." }],
  [
    /^(Chain hole|No reconstructable tip)/,
    {
      reason: "A part of the source’s history is missing, so this state can’t be put together any more.",
      remedy: "Choose another one.",
    },
  ],
  [
    /^rewind unsupported/,
    {
      reason:
        "Kestrune can’t tell some entries of this source apart, so it can’t take it back without a mistake.",
    },
  ],
  [
    /^Rewind no-op|^Rewind target .* no longer valid/,
    { reason: "The source has changed meanwhile.", remedy: "Look at its history again." },
  ],
  [
    /\bScheduled (import|export) \S+ is currently running$/,
    {
      reason: "A scheduled update or export is at work.",
      remedy: "Wait until that is done, then try again.",
    },
  ],
  [/^Datastore not found/, { reason: "This source is not there any more." }],
  [
    /\b(ENOTFOUND|EAI_AGAIN|ECONNREFUSED|ECONNRESET|ENETUNREACH|ERR_(INTERNET|NAME|NETWORK|CONNECTION)_\w+)\b|fetch failed|^Network error/,
    { reason: "The server could not be reached.", remedy: "Check your internet connection, then try again." },
  ],
  [/\b(ETIMEDOUT|timed out|timeout)\b/i, { reason: "It took too long.", remedy: "Try again." }],
];

/**
 * Takes whatever was thrown and doesn't throw for an unknown kind: there is an answer at the end
 * for what no step recognizes.
 */
export function explainProblem(error: unknown): Explanation {
  // Something thrown that is no Error counts as an empty message, which the first pattern of the
  // table answers with UNEXPLAINED.
  const message = error instanceof Error ? error.message : "";
  // Comes before the message is read, since the message of such a code can be as bare as
  // “Rejected”. The check for an own key keeps a code like “constructor” from finding what objects
  // inherit.
  if (error instanceof RequestError && Object.hasOwn(BY_CODE, error.code)) return BY_CODE[error.code]!;
  // These arise in the window's own code. A request that failed for the same cause arrives as a
  // RequestError, and is recognized by its text in the table instead.
  if (error instanceof TypeError || error instanceof SyntaxError) return FAULT_OF_OURS;
  // Has to precede the table: “xAI reported: “The request timed out”. …” would otherwise be told
  // as “It took too long.”, and the service's name would be lost.
  if (QUOTES_MODEL_SERVICE.test(message)) return { reason: message };
  // Asked before the table because it can name the path: for “EACCES: permission denied, open
  // '/a'” it speaks of “/a”, where the table knows just “this file or folder”.
  const trouble = explainFileTrouble(message);
  if (trouble) return trouble;
  // The first fit wins, so a narrow pattern must stand above a broad one. In the table, “Network
  // error: timeout” fits both the server's pattern and that of timeouts, and the server's stands
  // first. None of the patterns has the g flag, with which test would remember a position from one
  // call to the next.
  const known = BY_MESSAGE.find(([pattern]) => pattern.test(message))?.[1];
  // Whoever writes a new error message should expect it to be read by people here, word for word.
  // An empty reason can't come out, as the table catches the empty message.
  return known ?? { reason: message };
}

/** The same in one line, for a toast. */
export function explainBriefly(error: unknown): string {
  // A full drive gives “The drive is full. Make room on it, then try again.”
  const { reason, remedy } = explainProblem(error);
  // Some explanations have no remedy, and a message passed through has none either. It then comes
  // back exactly as it was, by which explainObstacle notices that nothing was recognized.
  return remedy ? `${reason} ${remedy}` : reason;
}
