import { randomBytes, randomUUID, timingSafeEqual } from "node:crypto";
import { once } from "node:events";
import { chmodSync, mkdtempSync, readFileSync, renameSync, rmdirSync, rmSync, writeFileSync } from "node:fs";
import { connect, createServer, type Server, type Socket } from "node:net";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { text } from "node:stream/consumers";
import type { NamedLogger } from "../../main/core/logging/named-logger.ts";

/** How the application was started once more, while it was running. */
export interface Launch {
  readonly arguments: readonly string[];
  readonly workingDirectory: string;
}

/** Where the running application listens, and a word that only the owner of the folder can read. */
interface Address {
  readonly path: string;
  readonly token: string;
}

const ADDRESS_FILE = "instance.json";
const SOCKET_FILE = "instance.sock";
// The shortest limit among the systems that have one.
const LONGEST_SOCKET_PATH_BYTES = 103;
const LARGEST_MESSAGE_CHARACTERS = 8 * 1024 * 1024;

/** What a later start is told: its command line is taken over, or the running application is about to end. */
export type LaunchAnswer = "received" | "ending";

/** The local socket through which later starts hand their command line to the running application. */
export class LaunchInbox {
  readonly #server: Server;
  readonly #folder: string;
  readonly #address: Address;
  #isEnding = false;

  private constructor(server: Server, folder: string, address: Address) {
    this.#server = server;
    this.#folder = folder;
    this.#address = address;
  }

  /** The caller must be the folder's only user: a socket that lies there is a dead one's. */
  static async open(
    folder: string,
    onLaunch: (launch: Launch) => void,
    logger: NamedLogger,
  ): Promise<LaunchInbox> {
    const address = { path: freeSocketPath(folder), token: randomBytes(32).toString("base64url") };
    const server = createServer({ allowHalfOpen: true });
    const inbox = new LaunchInbox(server, folder, address);
    server.on("connection", (socket) => {
      // Whoever gave up waiting gets no answer. Without a listener, writing one would end the application.
      socket.on("error", () => {});
      receive(socket, address.token)
        .then((launch) => {
          const answer: LaunchAnswer = inbox.#isEnding ? "ending" : "received";
          if (answer === "received") onLaunch(launch);
          socket.end(answer);
        })
        .catch((error) => {
          logger.warn("Refused a message from another start", { error });
          socket.destroy();
        });
    });
    server.listen(address.path);
    await once(server, "listening");
    if (process.platform !== "win32") chmodSync(address.path, 0o600);
    writeAddress(folder, address);
    return inbox;
  }

  /** From now on, later starts are told to wait for the end of this one. */
  refuseLaunches(): void {
    this.#isEnding = true;
  }

  close(): void {
    rmSync(join(this.#folder, ADDRESS_FILE), { force: true });
    // This also removes the socket's file.
    this.#server.close();
    const socketFolder = dirname(this.#address.path);
    if (process.platform !== "win32" && socketFolder !== this.#folder) rmdirSync(socketFolder);
  }
}

/** Nothing when the running application can't be reached: it is just starting, or at its very end. */
export async function handOverLaunch(
  folder: string,
  launch: Launch,
  patienceMs: number,
): Promise<LaunchAnswer | undefined> {
  try {
    const { path, token } = JSON.parse(readFileSync(join(folder, ADDRESS_FILE), "utf8")) as Address;
    const socket = connect({ path, allowHalfOpen: true });
    socket.setTimeout(patienceMs, () => socket.destroy(new Error("No answer in time.")));
    socket.end(JSON.stringify({ token, ...launch }));
    const answer = await text(socket);
    return answer === "received" || answer === "ending" ? answer : undefined;
  } catch {
    return undefined;
  }
}

async function receive(socket: Socket, token: string): Promise<Launch> {
  socket.setEncoding("utf8");
  let message = "";
  // The socket must outlive the reading: it also carries the answer.
  for await (const part of socket.iterator({ destroyOnReturn: false })) {
    message += part;
    if (message.length > LARGEST_MESSAGE_CHARACTERS) throw new Error("The message is too long.");
  }
  const { token: shown, arguments: given, workingDirectory } = JSON.parse(message);
  if (!isSameToken(shown, token)) throw new Error("The sender doesn't know the token.");
  if (!Array.isArray(given) || !given.every((each) => typeof each === "string")) {
    throw new Error("The message has no arguments.");
  }
  return { arguments: given, workingDirectory: String(workingDirectory) };
}

function isSameToken(shown: unknown, expected: string): boolean {
  const a = Buffer.from(String(shown));
  const b = Buffer.from(expected);
  return a.length === b.length && timingSafeEqual(a, b);
}

function freeSocketPath(folder: string): string {
  if (process.platform === "win32") return `\\\\.\\pipe\\kestrune-${randomUUID()}`;
  const path = join(folder, SOCKET_FILE);
  if (Buffer.byteLength(path) > LONGEST_SOCKET_PATH_BYTES) {
    return join(mkdtempSync(join(tmpdir(), "kestrune-")), SOCKET_FILE);
  }
  rmSync(path, { force: true });
  return path;
}

function writeAddress(folder: string, address: Address): void {
  const file = join(folder, ADDRESS_FILE);
  const draft = `${file}.${process.pid}`;
  writeFileSync(draft, JSON.stringify(address), { mode: 0o600 });
  renameSync(draft, file);
}
