import { SubSystemError } from "./sub-system-error.ts";

export class IpcHandlerNotFoundError extends SubSystemError {
  readonly code = "IPC_HANDLER_NOT_FOUND";
}
