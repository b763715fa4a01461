/*
 * Offers `planRebuild` as it is for a worker thread to run.
 */
import { planRebuild } from "../main/services/vault/rehydration/plan-rebuild.ts";

export default planRebuild;
