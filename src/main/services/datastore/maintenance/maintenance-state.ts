/** What those who tidy up the vaults know of each other. None of them waits for another one. */
export class MaintenanceState {
  /** The application ends: every pass takes it as an order to stop. */
  reconcilerStopped = false;
  /** Whether the vault's database is being made smaller. */
  sqliteCompactionInFlight = false;
  /** Verifications and prunes write to the same files, so each keeps away while the other is at work. */
  verificationPassesInFlight = 0;
  prunePassInFlight = false;
  readonly #inFlightMaintenance = new Set<Promise<unknown>>();

  async track<Result>(pass: Promise<Result>): Promise<Result> {
    this.#inFlightMaintenance.add(pass);
    try {
      return await pass;
    } finally {
      this.#inFlightMaintenance.delete(pass);
    }
  }

  async whenSettled(): Promise<void> {
    await Promise.allSettled(this.#inFlightMaintenance);
  }
}
