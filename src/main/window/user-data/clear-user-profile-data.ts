/*
 * Removes what identifies the active user: first the session database, then the profile folder,
 * then the personal columns of the user's row in actors.db. The steps share one details object,
 * which is returned with the result, and most failures are collected so that the following step
 * still runs. Only a missing active user ends the run early, and by then the session database has
 * already been dealt with.
 */
import type { ClearCategoryResult } from "../../../../shared/channels/system.ts";
import { NAMELESS_USER } from "../../../../shared/user-data/nameless-user.ts";
import { DIContainer } from "../../core/container/di-container.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import { createSystemDatabaseAPI } from "../../database/create-system-database-api.ts";
import { createSystemFileSystemAPI } from "../../filesystem/api/create-system-file-system-api.ts";
import { UserIdSchema } from "../../services/users/user.ts";
import { changeActorRows, closeOwnDatabase, locateDatabase, settle } from "./application-databases.ts";
import { attemptStep, type ClearingDetails, clearWithDetails } from "./clearing-details.ts";
import { deleteDatabaseFileSet } from "./delete-database-file-set.ts";

/** Only the name, the mail address and the photo go: agents, settings and vaults hang on the user. */
export function clearUserProfileData(): Promise<ClearCategoryResult> {
  return clearWithDetails("user profile data", async (details) => {
    const errors: string[] = [];
    if (!(await clearSessionsData(details))) {
      errors.push(`Sessions: ${details.sessionDbDeleteError || "session.db could not be deleted"}`);
    }
    const userId = findActiveUserId();
    if (!userId) {
      details.userFound = false;
      return { success: false, error: "No active user found to clear" };
    }
    details.userId = userId;
    details.profileDirectoryDeleted = false;
    await attemptStep(errors, "Failed to delete profile directory", () =>
      deleteProfileFolder(userId, details),
    );
    await attemptStep(errors, "Failed to delete user record", () => emptyUser(userId));
    // Two failures are joined into one text, as in "Sessions: …; Failed to delete user record: …".
    // After a success there is no error key at all.
    return { success: errors.length === 0, ...(errors.length > 0 && { error: errors.join("; ") }) };
  });
}

/** Answers whether the database of sessions is gone. */
async function clearSessionsData(details: ClearingDetails): Promise<boolean> {
  const sessionDbPath = locateDatabase("session.db");
  details.sessionDbPath = sessionDbPath;
  try {
    // A service that can't be resolved or fails to shut down is only noted, as the deletion is
    // worth trying anyway.
    await DIContainer.getInstance().resolve(ServiceTokens.SessionService).shutdown();
    details.sessionServiceShutdown = true;
  } catch {
    details.sessionServiceShutdown = false;
    details.sessionServiceNote = "SessionService not available or already shut down";
  }
  // The order counts: the service stops first, then the connection is closed, and only then do the
  // files go. Windows, for one, deletes no database file that is still open.
  await closeOwnDatabase("session.db", details);
  await settle();
  return deleteDatabaseFileSet(sessionDbPath, details, "sessionDb");
}

function findActiveUserId(): string | undefined {
  const user = createSystemDatabaseAPI()
    .get("actors.db")
    .get<{ id: string }>("SELECT id FROM users WHERE active = 1 LIMIT 1");
  return user?.id;
}

/**
 * The row itself stays with its id, since other tables refer to it. The placeholders are bound in
 * the order of the columns, with the id last for the WHERE clause.
 */
function emptyUser(userId: string): void {
  const { email, first_name, last_name, display_name } = NAMELESS_USER;
  changeActorRows(
    `UPDATE users SET email = ?, first_name = ?, last_name = ?, display_name = ?, profile_image_path = NULL,
       thumbnail_image_path = NULL, profile_image_mime_type = NULL, updated_at = ? WHERE id = ?`,
    email,
    first_name,
    last_name,
    display_name,
    Date.now(),
    userId,
  );
}

async function deleteProfileFolder(userId: string, details: ClearingDetails): Promise<void> {
  // Any other text could name the folder of all users.
  const path = `app://config/profiles/${UserIdSchema.parse(userId)}`;
  const files = createSystemFileSystemAPI();
  if (await files.exists(path)) {
    await files.deleteDirectory(path, { recursive: true });
    details.profileDirectoryDeleted = true;
  } else {
    details.profileDirectoryNote = "Directory did not exist";
  }
}
