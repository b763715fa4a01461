import type { ClearCategoryResult } from "../../../../shared/channels/system.ts";
import { DIContainer } from "../../core/container/di-container.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import { createSystemDatabaseAPI } from "../../database/create-system-database-api.ts";
import { createSystemFileSystemAPI } from "../../filesystem/api/create-system-file-system-api.ts";
import { UserIdSchema } from "../../services/users/user.ts";
import { closeOwnDatabase, deleteActorRows, locateDatabase, settle } from "./application-databases.ts";
import { attemptStep, type ClearingDetails, clearWithDetails } from "./clearing-details.ts";
import { deleteDatabaseFileSet } from "./delete-database-file-set.ts";

export function clearUserProfileData(): Promise<ClearCategoryResult> {
  return clearWithDetails("user profile data", async (details) => {
    const errors: string[] = [];
    if (!(await clearSessionsData(details))) {
      errors.push(`Sessions: ${details.sessionDbDeleteError || "session.db could not be deleted"}`);
    }
    const user = findActiveUser();
    if (!user) {
      details.userFound = false;
      return { success: false, error: "No active user found to clear" };
    }
    details.userId = user.id;
    details.userEmail = user.email;
    await attemptStep(errors, "Failed to delete execution contexts", () => {
      details.executionContextsDeleted = deleteActorRows(
        "DELETE FROM execution_contexts WHERE owner_type = 'user' AND owner_id = ?",
        user.id,
      );
    });
    await attemptStep(errors, "Failed to delete user prompts", () => {
      details.userPromptsDeleted = deleteActorRows(
        "DELETE FROM prompts WHERE prompt_type = 'user' OR (owner_type = 'user' AND owner_id = ?)",
        user.id,
      );
    });
    details.profileDirectoryDeleted = false;
    await attemptStep(errors, "Failed to delete profile directory", () =>
      deleteProfileFolder(user.id, details),
    );
    details.userRecordDeleted = false;
    await attemptStep(errors, "Failed to delete user record", () => {
      details.userRecordDeleted = deleteActorRows("DELETE FROM users WHERE id = ?", user.id) > 0;
    });
    return {
      success: errors.length === 0 && details.userRecordDeleted === true,
      ...(errors.length > 0 && { error: errors.join("; ") }),
    };
  });
}

/** Answers whether the database of sessions is gone. */
async function clearSessionsData(details: ClearingDetails): Promise<boolean> {
  const sessionDbPath = locateDatabase("session.db");
  details.sessionDbPath = sessionDbPath;
  try {
    await DIContainer.getInstance().resolve(ServiceTokens.SessionService).shutdown();
    details.sessionServiceShutdown = true;
  } catch {
    details.sessionServiceShutdown = false;
    details.sessionServiceNote = "SessionService not available or already shut down";
  }
  await closeOwnDatabase("session.db", details);
  await settle();
  return deleteDatabaseFileSet(sessionDbPath, details, "sessionDb");
}

function findActiveUser(): { id: string; email: string } | undefined {
  return createSystemDatabaseAPI()
    .get("actors.db")
    .get("SELECT id, email FROM users WHERE active = 1 LIMIT 1");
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
