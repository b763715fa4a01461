import { expect, it } from "vitest";
import { tempVault } from "../../../database/vault/testing/temp-vault.ts";
import { CandidateLedger } from "./candidate-ledger.ts";

const TEA = { contentSha256: "tea", artifactPath: "/inbox/Tea.md", sizeBytes: 9, mtimeMs: 1 };

function openLedger() {
  const vault = tempVault();
  let now = 0;
  return new CandidateLedger(
    { connect: () => vault, write: async (work) => vault.transaction(() => work(vault)) },
    () => (now += 1),
  );
}

it("counts content as imported as long as one of its datastores is there", async () => {
  const ledger = openLedger();
  const living = new Set<string>();
  const take = async (datastoreGuid: string) => {
    const claim = await ledger.claim(TEA, (guid) => living.has(guid));
    if (claim.outcome !== "claimed") return claim.outcome;
    expect(await ledger.claim(TEA, () => false)).toEqual({ outcome: "in-flight" });
    await ledger.markImported(claim.id, datastoreGuid);
    living.clear();
    living.add(datastoreGuid);
    return claim.outcome;
  };
  expect(await take("first")).toBe("claimed");
  expect(await take("never")).toBe("duplicate");
  living.clear();
  expect(await take("second")).toBe("claimed");
  // The row of the first, which is gone, hides nothing.
  expect(await take("never")).toBe("duplicate");
});

it("takes a datastore for that of an interrupted import only until another file has filled it", async () => {
  const ledger = openLedger();
  const claim = async (contentSha256: string) => {
    const { id } = (await ledger.claim({ ...TEA, contentSha256 }, () => false)) as { id: number };
    await ledger.noteWork(id, "chats");
    return id;
  };
  const may = await claim("may");
  await ledger.reconcilePending(
    () => "pending",
    () => false,
  );
  const find = () => ledger.findDatastore(ledger.get(may)!, () => "active");
  expect(find()).toBe("chats");
  await ledger.markImported(await claim("june"), "chats");
  expect(find()).toBeUndefined();
});

it("tells of each file once, as it is now, and of no unfinished download", async () => {
  const ledger = openLedger();
  const refuse = (name: string, mtimeMs = 1) =>
    ledger.markUnsupported({ artifactPath: `/inbox/${name}`, sizeBytes: 1, mtimeMs, reason: `${mtimeMs}` });
  await refuse("Chats.zip");
  const claim = await ledger.claim({ ...TEA, artifactPath: "/inbox/Chats.zip" }, () => false);
  if (claim.outcome === "claimed") await ledger.markImported(claim.id, "chats");
  for (const name of ["Film.mkv.part", "Film.CRDOWNLOAD", "Part"]) await refuse(name);
  const listed = () => ledger.list("unsupported").map(({ artifact_path: path, error }) => `${path} ${error}`);
  expect(listed()).toEqual(["/inbox/Part 1"]);
  expect(ledger.statusCounts()).toMatchObject({ imported: 1, unsupported: 1 });

  // The file that was refused is put back.
  await ledger.fastPath("/inbox/Chats.zip", 1, 1);
  expect(listed()).toEqual(["/inbox/Chats.zip 1", "/inbox/Part 1"]);
  expect(ledger.statusCounts()).toMatchObject({ imported: 0, unsupported: 2 });
});

it("keeps one row for a file that is refused, which stays known when it is put aside", async () => {
  const ledger = openLedger();
  await ledger.claim(TEA, () => false);
  await ledger.markUnsupported({ ...TEA, reason: "damaged" });
  await ledger.markUnsupported({ artifactPath: "/inbox/b", sizeBytes: 1, mtimeMs: 1, reason: "unknown" });
  const [latest, tea] = ledger.list("unsupported");
  expect([latest!.error, tea!.error]).toEqual(["unknown", "damaged"]);
  expect(await ledger.dismiss(tea!._id)).toBe(true);
  expect(ledger.statusCounts()).toEqual({ pending: 0, imported: 0, duplicate: 0, unsupported: 1, failed: 0 });
  expect(await ledger.fastPath(TEA.artifactPath, TEA.sizeBytes, TEA.mtimeMs)).toBe("unsupported");
  expect(await ledger.fastPath(TEA.artifactPath, TEA.sizeBytes, 2)).toBeNull();
});

it("lists few of many files that are refused for the same reason, and puts them aside together", async () => {
  const ledger = openLedger();
  const refuse = (name: string, reason: string) =>
    ledger.markUnsupported({ ...TEA, artifactPath: `/inbox/${name}`, reason });
  await refuse("Chats.zip", "several exports");
  for (const name of ["a.jpg", "b.jpg", "c.jpg"]) await refuse(name, "photo");
  const list = () => ledger.list("unsupported", 2).map((row) => row.artifact_path);
  expect(list()).toEqual(["/inbox/c.jpg", "/inbox/Chats.zip"]);
  await ledger.dismiss(ledger.list("unsupported")[0]!._id, true);
  expect(list()).toEqual(["/inbox/Chats.zip"]);
});
