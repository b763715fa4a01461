import { SubSystemError } from "./sub-system-error.ts";

export class SubSystemNotInitializedError extends SubSystemError {
  readonly code = "SUBSYSTEM_NOT_INITIALIZED";
}
