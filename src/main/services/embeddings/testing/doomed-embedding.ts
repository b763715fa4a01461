// Started by a test as a process of its own, which is killed in the middle of its work:
//   node doomed-embedding.ts FOLDER VAULT DATA   goes on with all embedding jobs of the vault
import { AugmentationIpcChannel } from "../../../../../shared/channels/augmentation.ts";
import { vaultDatabaseNames } from "../../../database/vault-names.ts";
import { AugmentationJobRegistry } from "../../augmentation/jobs/augmentation-job-registry.ts";
import { EmbeddingApplication } from "./embedding-application.ts";

const [folder = "", vaultId = "", dataPath = ""] = process.argv.slice(2);
const application = new EmbeddingApplication(folder, vaultId, dataPath);
await application.start();
const registry = new AugmentationJobRegistry(() =>
  application.database.connectionManager.getConnection(vaultDatabaseNames(vaultId).blocks),
);
// By itself, it would wait until the application has nothing better to do.
for (const { jobId, status } of registry.findInterruptedJobs(vaultId)) {
  if (status !== "pending_resume") continue;
  await application.augmentation.handleIpcRequest(AugmentationIpcChannel.RESUME_JOB, { jobId, vaultId });
}
while (registry.findActiveJobs(vaultId).length > 0) await new Promise((resolve) => setTimeout(resolve, 50));
await application.stop();
process.exit();
