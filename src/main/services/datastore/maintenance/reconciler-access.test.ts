import { expect, it, onTestFinished, vi } from "vitest";
import { DIContainer } from "../../../core/container/di-container.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { tempInfrastructure } from "../../../database/testing/temp-infrastructure.ts";
import { userContext } from "../../../database/testing/test-contexts.ts";
import { createVaultTables } from "../../../database/vault/schema/create-vault-schema.ts";
import { addRow } from "../../../database/vault/testing/temp-vault.ts";
import { tempFileSystem } from "../../../filesystem/api/testing/temp-file-system.ts";
import type { DatastoreServices } from "../datastore-services.ts";
import { writeDeletionRetryCount } from "../deletion/deletion-state.ts";
import { ReconcilerAccess } from "./reconciler-access.ts";

const VAULT = "vault-1a";

function startAccess() {
  const dbInfra = tempInfrastructure({}, VAULT);
  const vault = dbInfra.connectionManager.getConnection(`${VAULT}.db`);
  createVaultTables(vault);
  const datasource = addRow(vault, "datasource", {});
  addRow(vault, "datastore", { _id: 1, guid: "photos", datasource, status: "active" });
  addRow(vault, "datastore", { _id: 2, guid: "mail", name: "Mail", datasource, status: "deleting" });
  const services = {
    logger: OTelLoggerFactory.getLogger("test"),
    dbInfra,
    contextService: { getActiveUserContext: async () => userContext(VAULT) },
  } as unknown as DatastoreServices;
  const toasts = { warning: vi.fn() };
  return { access: new ReconcilerAccess(services, toasts), vault, toasts };
}

it("reaches the folders that no datastore owns", async () => {
  const { access } = startAccess();
  const content = { [`${VAULT}/datastores/mail/a`]: "", [`${VAULT}/datastores/left-over/a`]: "" };
  const { infrastructure } = tempFileSystem(content);
  const container = DIContainer.getInstance();
  container.bind(ServiceTokens.FileSystemInfra, infrastructure as never, { type: "singleton" });
  onTestFinished(() => container.reset());

  const files = (await access.buildReconcilerFileSystemApi())!;
  const live = access.readLiveDatastoreGuids(VAULT);
  const folder = `vault://${VAULT}/datastores`;
  const orphans = (await files.listDirectory(folder)).filter((name) => !live.has(name));
  expect(orphans).toEqual(["left-over"]);
  const deletion = await files.deleteDirectoryVerified(`${folder}/left-over`, { recursive: true });
  expect(deletion).toMatchObject({ verifiedAbsent: true });
  expect(await files.listDirectory(folder)).toEqual(["mail"]);
});

it("tells the user of deletions that are no longer resumed by themselves", () => {
  const { access, vault, toasts } = startAccess();
  expect(access.scanCappedInterruptedDeletes(VAULT)).toEqual([]);
  writeDeletionRetryCount(vault, 2, 100);
  access.surfaceCappedDeletes(VAULT, access.scanCappedInterruptedDeletes(VAULT));
  expect(toasts.warning).toHaveBeenCalledExactlyOnceWith(expect.stringContaining("“Mail”"));
});
