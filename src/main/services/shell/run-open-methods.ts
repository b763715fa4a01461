import { messageOf } from "../../libs/message-of.ts";

/** One way of opening a path. It fails when the operating system refuses. */
export interface OpenMethod {
  readonly name: string;
  execute(path: string): Promise<void>;
}

export interface OpenAttempt {
  readonly method: string;
  readonly success: boolean;
  readonly error?: string;
}

export interface ShellOpenResult {
  readonly success: boolean;
  /** The one that worked. */
  readonly method?: string;
  readonly error?: string;
  readonly attemptsLog: readonly OpenAttempt[];
}

/** Tries one method after the other until one works. */
export async function runOpenMethods(path: string, methods: readonly OpenMethod[]): Promise<ShellOpenResult> {
  const attemptsLog: OpenAttempt[] = [];
  for (const { name: method, execute } of methods) {
    try {
      await execute(path);
      attemptsLog.push({ method, success: true });
      return { success: true, method, attemptsLog };
    } catch (error) {
      attemptsLog.push({ method, success: false, error: messageOf(error) });
    }
  }
  return { success: false, error: attemptsLog.at(-1)?.error ?? "All open methods failed", attemptsLog };
}
