import type { ServiceToken } from "../../core/container/service-token.ts";

export interface Subsystem {
  initialize(): Promise<void>;
  /** The application ends: what fails or is refused from now on says nothing. */
  expectEnd?(): void;
  shutdown(): Promise<void>;
}

export interface SubsystemLine {
  readonly name: string;
  /** Where others find it once it runs. */
  readonly token?: ServiceToken;
  /** What it can't do without, where that may be switched off. */
  readonly needs?: ServiceToken;
  readonly create: () => Subsystem;
  /** What the lines below it rely on. */
  readonly afterwards?: () => Promise<void>;
}
