export type BrowserStartErrorCode =
  "browser-not-found" | "browser-launch-failed" | "browser-helper-refused" | "disk-full";

/** The message is meant for the user; the cause holds what developers need. */
export class BrowserStartError extends Error {
  readonly code: BrowserStartErrorCode;

  constructor(code: BrowserStartErrorCode, message: string, cause?: unknown) {
    super(message, { cause });
    this.name = "BrowserStartError";
    this.code = code;
  }

  /** Whether another try can do better without anybody's help. */
  get mayPass(): boolean {
    return this.code === "browser-launch-failed";
  }
}
