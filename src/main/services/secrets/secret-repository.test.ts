import { cpSync, readFileSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";
import { beforeEach, describe, expect, it, vi } from "vitest";
import { DatabaseEventType, type ReplacedDatabase } from "../../../../shared/channels/database.ts";
import { DIContainer } from "../../core/container/di-container.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import { QueryConnection } from "../../database/connection/query-connection.ts";
import type { DatabaseInfrastructure } from "../../database/database-infrastructure.ts";
import { tempInfrastructure } from "../../database/testing/temp-infrastructure.ts";
import type { SecretRepository } from "./secret-repository.ts";
import { bindSecretServices } from "./testing/bind-secret-services.ts";
import { FakeSecureStorage } from "./testing/fake-secure-storage.ts";

const DATA = Buffer.from([0, 1, 255]);

let infrastructure: DatabaseInfrastructure;
let repository: SecretRepository;

beforeEach(() => {
  infrastructure = tempInfrastructure();
  repository = bindSecretServices(infrastructure, new FakeSecureStorage()).resolve(
    ServiceTokens.SecretRepository,
  );
});

describe("SecretRepository", () => {
  it("replaces a scope's row whole and cuts expiry to the second", () => {
    repository.save("oauth:google:credentials", Buffer.from("old"), {
      type: "oauth-credentials",
      service: "google",
      expiresAt: new Date("2001-02-03T12:00:00.999Z"),
    });
    expect(repository.getMetadata("oauth:google:credentials")).toMatchObject({
      type: "oauth-credentials",
      service: "google",
      expiresAt: new Date("2001-02-03T12:00:00Z"),
    });
    expect(repository.fetch("oauth:google:credentials")).toEqual(Buffer.from("old"));

    repository.save("oauth:google:credentials", DATA);
    const [metadata, ...others] = repository.listMetadata();
    expect(others).toEqual([]);
    expect(metadata).toMatchObject({ type: "unknown", service: "unknown", expiresAt: null });
    expect(metadata!.createdAt).toEqual(metadata!.updatedAt);
    expect(Math.abs(Date.now() - metadata!.updatedAt.getTime())).toBeLessThan(60_000);
    expect(repository.fetch("oauth:google:credentials")).toEqual(DATA);
  });

  it.each([
    ["it closed the database itself", () => repository.close()],
    ["others closed it", () => infrastructure.connectionManager.closeConnection("secrets.db")],
  ])("opens the database again after %s", async (_, close) => {
    expect(infrastructure.connectionManager.hasConnection("secrets.db")).toBe(false);
    repository.save("b", DATA);
    repository.save("a", DATA);
    await close();
    expect(repository.listScopes()).toEqual(["a", "b"]);
    expect([repository.delete("a"), repository.delete("a"), repository.exists("a")]).toEqual([
      true,
      false,
      false,
    ]);
  });

  describe("when its file is damaged", () => {
    let told: string[];
    const path = () => infrastructure.connectionManager.getDatabasePath("secrets.db");

    beforeEach(() => {
      told = [];
      const bus = DIContainer.getInstance().resolve(ServiceTokens.CentralEventBus);
      bus.subscribe(DatabaseEventType.REPLACED, ({ data }) => told.push((data as ReplacedDatabase).message));
      // More than fits on one page, so that some can be damaged without the others.
      for (let n = 0; n < 20; n += 1) repository.save(`api-token:service${n}`, Buffer.alloc(1000, n));
      repository.save("oauth:state:once", DATA);
    });

    async function damagePageOfService7() {
      await infrastructure.connectionManager.closeConnection("secrets.db");
      const bytes = readFileSync(path());
      const place = bytes.indexOf(Buffer.alloc(1000, 7));
      writeFileSync(path(), bytes.fill(0xff, place - (place % 4096), place - (place % 4096) + 4096));
    }

    it("saves what can still be read and names the rest", async () => {
      await damagePageOfService7();

      expect(repository.fetch("api-token:service7")).toBeNull();
      expect(repository.fetch("api-token:service15")).toEqual(Buffer.alloc(1000, 15));
      expect(told).toHaveLength(1);
      expect(told[0]).toMatch(
        /damaged\. Enter these again: [^.]*service7\b[^.]*\. Kestrune has kept the old file\. Old file: \//,
      );
      expect(told[0]).not.toContain("service15");
    });

    it("leaves all of them to the next start if it ends while they are saved", async () => {
      await damagePageOfService7();
      const cutOff = tempInfrastructure();
      const { run } = QueryConnection.prototype;
      const spy = vi.spyOn(QueryConnection.prototype, "run").mockImplementation(function (
        this: QueryConnection,
        ...query
      ) {
        // The files as a kill would leave them at this moment.
        const folder = dirname(cutOff.connectionManager.getDatabasePath("secrets.db"));
        cpSync(dirname(path()), folder, { recursive: true });
        return run.apply(this, query);
      });
      expect(repository.fetch("api-token:service7")).toBeNull();
      spy.mockRestore();

      const saved = repository.listScopes();
      expect(saved).toContain("api-token:service15");
      const next = bindSecretServices(cutOff, new FakeSecureStorage()).resolve(
        ServiceTokens.SecretRepository,
      );
      expect(next.fetch("api-token:service7")).toBeNull();
      expect(next.listScopes()).toEqual(saved);
    });

    it.each([
      ["empty", ""],
      ["no database", "x".repeat(9000)],
    ])("starts anew when it is %s", async (_, content) => {
      await infrastructure.connectionManager.closeConnection("secrets.db");
      writeFileSync(path(), content);
      expect(repository.listScopes()).toEqual([]);
      repository.save("api-token:new", DATA);
      expect(repository.fetch("api-token:new")).toEqual(DATA);
      expect(told).toEqual([expect.stringContaining("enter it again under Settings")]);
    });
  });

  it("names the operation that failed and nothing of the data", () => {
    repository.db.raw.exec("DROP TABLE secrets");
    expect(() => repository.save("a", DATA)).toThrow(/^Failed to save secret for scope: a$/);
    expect(() => repository.listScopes()).toThrow(/^Failed to list secret scopes$/);
  });
});
