/*
 * Tests the events that go with file operations, using a VFS made of canned answers and a bus that
 * collects into an array. A table runs each listed operation once with success and once with
 * failure, and compares the whole data of both events. Two more tests cover the redacted removal
 * and streams, which are announced differently.
 */
import { expect, it } from "vitest";
import type { BusEvent } from "../../core/event-bus/bus-event.ts";
import { NotFoundError } from "../paths/file-system-errors.ts";
import type { VFS } from "../registry/vfs.ts";
import { FileAccessInterface } from "./file-access-interface.ts";

const PATH = "vault://vault-1/a.md";
const STAT = { size: 7, created: 1, modified: 2, isFile: true, isDirectory: false };
const TX = { id: "tx-1" };

/**
 * "ab€" has 3 UTF-16 units but 5 bytes in UTF-8, so sizes in the table show which of the two was
 * counted.
 */
const VFS_ANSWERS = {
  read: async () => "ab€",
  write: async () => {},
  delete: async () => {},
  append: async () => {},
  list: async () => ["a", "b"],
  exists: async () => false,
  stat: async () => STAT,
  mkdir: async () => {},
  rmdir: async () => {},
};

/**
 * Has just the methods it is given, so an operation that reached for another one would fail. The
 * events stay in the order of publishing.
 */
function accessTo(answers: object) {
  const events: BusEvent[] = [];
  const access = new FileAccessInterface(answers as VFS, { publish: (event) => void events.push(event) });
  return { access, events };
}

type Call = (access: FileAccessInterface) => Promise<unknown>;

/** What is told of a success, and what of that a failure tells too. */
const OPERATIONS: [string, Call, success: object, failure: object][] = [
  ["read", (access) => access.read("vault", PATH), { size: 3 }, {}],
  ["write", (access) => access.write("vault", PATH, "ab€"), { size: 3 }, { size: 3 }],
  [
    "write",
    (access) => access.write("vault", PATH, Buffer.from("ab€"), TX),
    { size: 5, transaction: "tx-1" },
    { size: 5, transaction: "tx-1" },
  ],
  ["delete", (access) => access.delete("vault", PATH, TX), { transaction: "tx-1" }, { transaction: "tx-1" }],
  ["append", (access) => access.append("vault", PATH, "a"), { size: 1 }, { size: 1 }],
  ["list", (access) => access.list("vault", PATH), { count: 2 }, {}],
  ["exists", (access) => access.exists("vault", PATH), { exists: false }, {}],
  ["stat", (access) => access.stat("vault", PATH), { size: 7, isFile: true, isDirectory: false }, {}],
  ["mkdir", (access) => access.mkdir("vault", PATH), { recursive: false }, { recursive: false }],
  [
    "rmdir",
    (access) => access.rmdir("vault", PATH, { recursive: true }),
    { recursive: true },
    { recursive: true },
  ],
];

// The name serves twice: as the VFS method that is made to fail and as the end of the event's
// type. Both must therefore be spelled alike.
it.each(OPERATIONS)("announces %s", async (name, call, onSuccess, onFailure) => {
  const told = { provider: "vault", path: PATH, duration: expect.any(Number) };
  const { access, events } = accessTo(VFS_ANSWERS);
  await call(access);
  const failure = new NotFoundError("Frost", PATH);
  const failing = accessTo({ [name]: () => Promise.reject(failure) });
  // Compares by identity: the caller must get the very error that the VFS threw, not a wrapped
  // one.
  await expect(call(failing.access)).rejects.toBe(failure);

  const type = `filesystem:${name}`;
  expect([...events, ...failing.events]).toMatchObject([
    { type, category: "FILESYSTEM", severity: "info" },
    { type, category: "FILESYSTEM", severity: "error" },
  ]);
  // Exact comparison, so a detail too many fails as well. A failed read, for example, must not
  // tell a size.
  expect(events[0]?.data).toEqual({ ...told, ...onSuccess, success: true });
  expect(failing.events[0]?.data).toEqual({ ...told, ...onFailure, success: false, error: "Frost" });
});

it("tells neither path nor message of a removal when asked not to", async () => {
  // The path is the error's message too, so it would show up in the event if either option were
  // ignored.
  const { access, events } = accessTo({ rmdir: () => Promise.reject(new NotFoundError(PATH, PATH)) });
  const removal = access.rmdir("vault", PATH, { eventPath: "a datastore", redactError: true });
  // Redaction concerns the event alone; the caller still sees the full message.
  await expect(removal).rejects.toThrow(PATH);
  expect(events[0]?.data).toMatchObject({ path: "a datastore", error: "NotFoundError (NOT_FOUND)" });
});

it("announces a stream before it is opened", async () => {
  const { access, events } = accessTo({ createReadStream: () => Promise.reject(new Error("Frost")) });
  await expect(access.createReadStream("vault", PATH)).rejects.toThrow("Frost");
  // One event, and of severity "info", though the opening fails: the start is all that is told of
  // a stream.
  expect(events).toMatchObject([
    {
      type: "filesystem:stream:read",
      severity: "info",
      data: { provider: "vault", path: PATH, type: "start" },
    },
  ]);
});
