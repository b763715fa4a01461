import { forwardLogs } from "../main/core/workers/forward-logs.ts";
import { readVault } from "../main/services/data-grid/reader/read-vault.ts";

forwardLogs("kestrune.worker.vault-reader");

/** Answers the window's queries on one vault. */
export default readVault;
