/*
 * Turns the text of a failure into a severity and advice by searching it for known phrases; the
 * first match wins. A match means that the user has to act first, so it is fatal, and everything
 * else is recoverable.
 */
import { actorsDatabasePath } from "../migration/detect-vault-migrations.ts";
import { ErrorSeverity } from "../pipeline/error-severity.ts";
import type { StartupErrorDetails } from "../pipeline/startup-error.ts";

type Explanation = Pick<StartupErrorDetails, "severity" | "userMessage">;

/** What the user can do. Trying again at once helps only where nobody has to act first. */
export function explainBootstrapFailure(message: string, appDataPath: string): Explanation {
  const userMessage = adviseUser(message, appDataPath);
  if (userMessage) return { severity: ErrorSeverity.FATAL, userMessage };
  return {
    severity: ErrorSeverity.RECOVERABLE,
    userMessage:
      "Kestrune could not open its databases. Close other programs that use them and start it again.",
  };
}

function adviseUser(message: string, appDataPath: string): string | undefined {
  // Tested first: a message that speaks of a full disk and of damage leads to freeing space, not
  // to replacing the file.
  if (/disk is full|ENOSPC/i.test(message)) {
    return "The disk is full. Free some space and start Kestrune again: your data is still there.";
  }
  if (message.includes("the file holds other tables")) {
    return [
      `This file belongs to another program and was left as it was: ${actorsDatabasePath(appDataPath)}`,
      "Kestrune keeps the list of your vaults in a file of the same name. If you have a copy of that one, put it in the other's place.",
      "Otherwise move the file to another folder: Kestrune then starts with a new list, to which you can add your vaults again.",
    ].join("\n");
  }
  // The phrase may stand on any line. "Existing actors.db is empty (0 bytes)" matches through its
  // last line, "Database may be corrupted".
  if (/is damaged|malformed|may be corrupted/i.test(message)) {
    return [
      `The file in which Kestrune keeps the list of your vaults is damaged: ${actorsDatabasePath(appDataPath)}`,
      "The vaults themselves are not in it. If you have a copy of this file, put it in its place.",
      "Otherwise rename the file: Kestrune then starts with a new list, to which you can add your vaults again.",
    ].join("\n");
  }
  // Matches only the bare reason; any prefix before it would leave the user with the general
  // advice.
  if (message.startsWith("Bootstrap path validation failed")) {
    return `Kestrune cannot use its own folders. See to it that they exist and that you may write to them: ${appDataPath}`;
  }
  return undefined;
}
