import type { ThreadMetadataSource } from "./thread-scope-lock.ts";

/** What others need of the subsystem that runs the application's assistant. */
export interface AgentService {
  /** Runs the conversations. */
  readonly engine?: ThreadMetadataSource;
  /** Lets the assistant find its models anew, where it has any. Never fails. */
  refreshProviders?(reason: string, details?: Readonly<Record<string, unknown>>): Promise<boolean>;
  /** Releases the assistant's databases. */
  cleanup(): Promise<void>;
}
