import { expect, it } from "vitest";
import { startEmbeddingServices } from "./testing/embedding-services.ts";
import { openEmbeddedVault, waitForJobs } from "./testing/open-embedded-vault.ts";

const CLOUD = { "embedding-enabled": true };
const OPENAI = { "embedding-service": "openai" };

it("embeds what an import brings, follows its updates, and forgets what is gone", async () => {
  await using services = await startEmbeddingServices();
  const vault = await openEmbeddedVault();
  await vault.choose(CLOUD, OPENAI);
  await vault.start();
  await vault.importNotes({ bread: "# Bread\n\nIt rises in a warm kitchen.", train: "Leaves at noon." });
  await waitForJobs(vault, 1);
  const first = await vault.readVectors();
  expect([...first.keys()]).toEqual(vault.blocksWithText());
  expect([...first.values()].join()).toContain("warm kitchen");

  await vault.importNotes({ bread: "# Bread\n\nIt rises in a cold kitchen." });
  await waitForJobs(vault, 2);
  const second = await vault.readVectors();
  expect([...second.keys()]).toEqual(vault.blocksWithText());
  expect([...second.values()].join()).not.toContain("warm");
  expect(services.requests.length).toBeGreaterThan(1);
});
