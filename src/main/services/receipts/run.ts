import { type ReceiptSummary, toReceiptSummary } from "./receipt-summary.ts";
import type { RunChange, RunRecord } from "./run-record.ts";

/** A run's record without what was measured about it. */
export type Receipt = Pick<RunRecord, "steps" | "inputs" | "changes" | "compensated"> &
  Omit<ReceiptSummary, "compensated">;

/** A stored run, to be read only. */
export class Run {
  readonly #record: RunRecord;

  constructor(record: RunRecord) {
    this.#record = record;
  }

  static from(record: RunRecord): Run {
    return new Run(record);
  }

  toRecord(): RunRecord {
    return this.#record;
  }

  toReceipt(): Receipt {
    const { steps, inputs, changes, compensated } = this.#record;
    return {
      ...this.toSummary(),
      steps,
      ...(inputs !== undefined && { inputs }),
      ...(changes && { changes }),
      compensated,
    };
  }

  getChanges(): readonly RunChange[] {
    return this.#record.changes ?? [];
  }

  getCost(): number {
    return this.#record.cost;
  }

  toSummary(): ReceiptSummary {
    return toReceiptSummary(this.#record);
  }
}
