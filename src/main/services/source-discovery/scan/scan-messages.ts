import type { DiscoveryScanResult, ScanConfidant, ScanTask } from "./discovery-scan-run.ts";

export interface ScanThreadTask extends ScanTask {
  readonly cancelCell: SharedArrayBuffer;
}

type Ledger = ScanConfidant["ledger"];

/** What the thread asks: an operation of the ledger, or what a file means for the vault. */
export type ScanQuestion =
  | {
      readonly [Name in keyof Ledger]: { readonly name: Name; readonly parameters: Parameters<Ledger[Name]> };
    }[keyof Ledger]
  | { readonly name: "resolve"; readonly parameters: Parameters<ScanConfidant["resolve"]> };

export type ScanMessage =
  | { readonly type: "question"; readonly id: number; readonly question: ScanQuestion }
  | { readonly type: "event"; readonly eventName: string; readonly payload: object }
  | { readonly type: "permission-denied" }
  | { readonly type: "result"; readonly result: DiscoveryScanResult };

export interface ScanAnswer {
  readonly id: number;
  readonly value?: unknown;
  readonly error?: unknown;
}
