import { readVault } from "../main/services/data-grid/reader/read-vault.ts";

/** Answers the window's queries on one vault. */
export default readVault;
