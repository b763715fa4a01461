import { SubSystemError } from "./sub-system-error.ts";

export class SubSystemInitializationError extends SubSystemError {
  readonly code = "SUBSYSTEM_INITIALIZATION_ERROR";
}
