import type { ClearUserDataResult } from "../../../../shared/channels/system.ts";

/** Clears the user's data by category. */
export interface UserDataCleaner {
  /** Checks the request itself, and never fails. */
  clearUserData(request: unknown): Promise<ClearUserDataResult>;
}
