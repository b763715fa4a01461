/*
 * Tests windows, pages, the bridge and requests against a real browser. One browser, one origin
 * server and one plain HTTP server are started for all tests; the latter plays an outside website
 * and, under a second host name, a development server. Tests open windows with `open`, run scripts
 * in their pages and compare what comes back, while `afterEach` destroys the windows left over.
 * Handlers in `requests` are shared between tests, so their channel names must not collide.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import type { CDPSession } from "puppeteer-core";
import { afterAll, afterEach, beforeAll, describe, expect, it, onTestFinished, vi } from "vitest";
import { BridgeChannel } from "../../../shared/channels/bridge.ts";
import { EncodedAnswer } from "../../../shared/encoded-answer.ts";
import { toPageAddress } from "../../../shared/page-address.ts";
import type { ShellPage } from "../api/page.ts";
import type { PageOptions } from "../api/window.ts";
import { BrowserProcess } from "../browser/browser-process.ts";
import { HelperExtension } from "../browser/helper-extension.ts";
import { OriginServer } from "../browser/origin-server.ts";
import { Schemes } from "../browser/schemes.ts";
import type { BrowserWindow } from "./browser-window.ts";
import { BrowserWindows } from "./browser-windows.ts";
import { Requests } from "./requests.ts";

const START_TIMEOUT_MS = 40_000;
vi.setConfig({ testTimeout: 20_000 });
/**
 * Chooses the application's own bridge, `window.kestrune`, rather than a script written for a
 * single window.
 */
const APPLICATION = { bridgeScript: "application" };
/**
 * Warnings and errors go to mocks, since several tests cause failures on purpose.
 */
const logger = { ...console, warn: vi.fn(), error: vi.fn() };

let folder: string;
let server: OriginServer;
let browser: BrowserProcess;
let windows: BrowserWindows;
const requests = new Requests(logger);
/**
 * Plays the outside website. It notes the path of each request, so a test can prove that an
 * address was not asked for.
 */
const outside = createServer((request, response) => {
  if (request.url === "/elsewhere") response.writeHead(302, { location: "/end" }).end();
  else response.setHeader("content-type", "text/html").end("<!doctype html><title>outside</title>");
  asked.push(request.url!);
});
const asked: string[] = [];

const addressOf = (file: string) => `kestrune://local/${folder}/${file}`;
/**
 * A function, because the port is known only once the server listens: it is started on port 0,
 * which lets the system choose a free one.
 */
const outsideAddress = (path: string) => `http://127.0.0.1:${(outside.address() as AddressInfo).port}${path}`;

// The same server under another name is another origin.
const developmentAddress = (path: string) => outsideAddress(path).replace("127.0.0.1", "localhost");

beforeAll(async () => {
  // Takes away the display servers a Linux desktop would offer, so that the tests don't depend on
  // the session they are started from.
  vi.stubEnv("DISPLAY", undefined);
  vi.stubEnv("WAYLAND_DISPLAY", undefined);
  folder = mkdtempSync(join(tmpdir(), "kestrune-windows-"));
  for (const each of ["pages", "vault", "data"]) mkdirSync(join(folder, each));
  // `early` is set by the document's first script and so shows whether the flags were there in
  // time. The order of the links matters: tests click them by index, 0 for the other page and 1
  // for the mail address. The frame gives tests a place for a document that isn't the main one.
  writeFileSync(
    join(folder, "pages/index.html"),
    `<!doctype html><title>main</title><script>var early = kestrune.initialFlags()</script>
     <a href="other.html">other</a><a href="mailto:ada@example.org">mail</a><iframe src="other.html"></iframe>`,
  );
  writeFileSync(join(folder, "pages/other.html"), "<!doctype html><title>other</title>");
  // Plays an imported document, outside of the page folder. It tries to open a window twice
  // without the user, by `open` and by a made-up click with Ctrl, and then posts "shown". Whoever
  // receives that knows that both attempts have been made.
  writeFileSync(
    join(folder, "vault/letter.html"),
    `<!doctype html><title>letter</title><a href="https://example.org/">link</a>
     <script>
       open("https://example.org/");
       document.links[0].dispatchEvent(new MouseEvent("click", { ctrlKey: true, bubbles: true, cancelable: true }));
       parent.postMessage("shown", "*");
     </script>`,
  );
  const schemes = new Schemes();
  schemes.handle("kestrune", ({ url }) => ({
    status: 200,
    body: { path: decodeURIComponent(url.slice("kestrune://local/".length)) },
  }));
  server = new OriginServer({ schemes, pageFolder: join(folder, "pages"), logger });
  // Both servers listen before the browser starts, which is given the origin server as its
  // `origin`.
  await Promise.all([server.listen(), new Promise<void>((resolve) => outside.listen(0, resolve))]);
  browser = await BrowserProcess.start({
    userDataFolder: join(folder, "data"),
    origin: server,
    isPackaged: false,
  });
  const helper = await HelperExtension.install(browser);
  const developmentOrigin = new URL(developmentAddress("/")).origin;
  windows = await BrowserWindows.open({
    process: browser,
    helper,
    server,
    requests,
    logger,
    developmentOrigin,
  });
}, START_TIMEOUT_MS);

afterEach(() => {
  for (const window of windows.all()) window.destroy();
});

afterAll(async () => {
  // The browser or the server may be undefined if `beforeAll` failed halfway; the rest is still
  // cleaned up. The browser is closed before the folder is removed, as its user data lies in
  // there.
  await browser?.close();
  await server?.close();
  outside.close();
  rmSync(folder, { recursive: true, force: true });
  vi.unstubAllEnvs();
});

async function open(address: string, page: PageOptions = APPLICATION): Promise<BrowserWindow> {
  // The size is fixed, as a later test expects a width of 600 in the bounds.
  const window = await windows.create({ width: 600, height: 400, page });
  await window.page.load(address);
  return window;
}

/** Closes the window as its close button does; a cancelled close is never answered. */
async function pressCloseButton(window: BrowserWindow): Promise<void> {
  // The page answers once an earlier question about its closing is over: until then the button does nothing.
  await window.page.run("0");
  // A session of its own, so the closing doesn't go through the one that the page under test uses.
  const session = await attach(window);
  session.send("Page.close").catch(() => {});
}

async function attach({ page }: BrowserWindow): Promise<CDPSession> {
  // The id of a page's main frame is also the id of its target, so it can be used to attach.
  const target = { targetId: page.frameId, flatten: true };
  const { sessionId } = await browser.session.send("Target.attachToTarget", target);
  return browser.session.connection()!.session(sessionId)!;
}

/** As the user does it with the mouse. */
async function drop(targetId: string, files: string[]): Promise<void> {
  const { sessionId } = await browser.session.send("Target.attachToTarget", { targetId, flatten: true });
  const session = browser.session.connection()!.session(sessionId)!;
  const data = { items: [], files, dragOperationsMask: 1 };
  // The browser expects this order. The page has to cancel "dragover", or it gets no "drop".
  for (const type of ["dragEnter", "dragOver", "drop"] as const) {
    await session.send("Input.dispatchDragEvent", { type, x: 300, y: 300, data });
  }
}

/**
 * Waits for one notice and then stops listening. Call it before the action that causes the notice
 * and await it afterwards; a notice that came earlier is missed.
 */
function nextNotice<Name extends Parameters<ShellPage["on"]>[0]>(page: ShellPage, name: Name) {
  return new Promise((resolve) => {
    const stop = page.on(name, (notice) => {
      stop();
      resolve(notice);
    });
  });
}

describe("Requests", () => {
  it("are answered with all that a message can hold, or fail with the handler's words", async () => {
    requests.handle("test:echo", ({ sender }, payload) => ({ payload, windowId: sender.id }));
    requests.handle("test:fail", () => {
      // The error carries a field that must not reach the page; the test below finds the message
      // and the code, but no password.
      throw Object.assign(new Error("The vault is locked"), { code: "LOCKED", password: "secret" });
    });
    const { id, page } = await open(addressOf("pages/index.html"));
    // Neither a date nor a bigint survives plain JSON, and 2^64 is beyond the integers that a
    // number holds exactly. Both must arrive as what they were.
    const answer = await page.run(`kestrune.request("test:echo", { at: new Date(5), size: 2n ** 64n }).then(
      ({ payload, windowId }) => [payload.at.getTime(), String(payload.size), windowId])`);
    expect(answer).toEqual([5, "18446744073709551616", id]);
    const failure = `.catch((error) => [error.message, error.code, error.password ?? null])`;
    expect(await page.run(`kestrune.request("test:fail")${failure}`)).toEqual([
      "The vault is locked",
      "LOCKED",
      null,
    ]);
    // A missing handler rejects the request instead of leaving it open. Its error has no code,
    // which arrives here as null.
    expect(await page.run(`kestrune.request("test:nobody")${failure}`)).toEqual([
      'There is no handler for the channel "test:nobody".',
      null,
      null,
    ]);
  });

  // One short answer and one long one, since the page's bridge takes in a message directly or
  // fetches it first, depending on what it is sent.
  it.each([10, 300_000])(
    "are answered with %d characters that another thread has encoded",
    async (length) => {
      // "é" takes two bytes in UTF-8, so 10 characters make 20 bytes. The page must count
      // characters again, which shows that the bytes were decoded properly. The object with `$` is
      // the encoded form of a date, and the page must get a `Date` from it.
      const json = new TextEncoder().encode(
        JSON.stringify({ text: "é".repeat(length), at: { $: ["date", 5] } }),
      );
      requests.handle("test:encoded", () => new EncodedAnswer(json));
      const { page } = await open(addressOf("pages/index.html"));
      const answer = page.run(
        `kestrune.request("test:encoded").then(({ text, at }) => [text.length, at.getTime()])`,
      );
      expect(await answer).toEqual([length, 5]);
      // Taken away so that the next case can register its own answer under the same name.
      requests.removeHandler("test:encoded");
    },
  );

  it("find the initial flags before the first script, fresh at each load", async () => {
    // The space in the key and the "é" test the encoding, because the flags travel in a response
    // header.
    let flags = { flags: { "dark mode": "é" }, userId: "ada", isCached: true };
    requests.on(BridgeChannel.INITIAL_FLAGS, (event) => {
      // Reads the variable at the time of the event, so that the assignment further down changes
      // what the next load receives.
      event.returnValue = flags;
    });
    const { page } = await open(addressOf("pages/index.html"));
    expect(await page.run("early")).toEqual(flags);
    flags = { ...flags, userId: "grace" };
    // Listening starts before the reload, or a quick load could be over first. The result of
    // `location.reload()` itself doesn't tell when the new document is there.
    const reloaded = nextNotice(page, "load-finished");
    await page.run("location.reload()");
    await reloaded;
    expect(await page.run("early.userId")).toBe("grace");
    requests.removeAllListeners(BridgeChannel.INITIAL_FLAGS);
  });
});

describe("The bridge", () => {
  it.each([
    ["an outside page", () => outsideAddress("/")],
    ["an imported document", () => addressOf("vault/letter.html")],
  ])("is kept from %s", async (_, address) => {
    // Both are opened with the application's page options, so it must be the address that decides
    // against the bridge.
    const { page } = await open(address());
    expect(await page.run("typeof kestrune")).toBe("undefined");
  });

  it("is given to the pages of a development server", async () => {
    // The same server as in the test above, but under the name that was registered as the
    // development origin.
    const { page } = await open(developmentAddress("/"));
    expect(await page.run("typeof kestrune")).toBe("object");
  });

  it("is kept from frames, even of the application's own pages", async () => {
    const { page } = await open(addressOf("pages/index.html"));
    // The frame shows a page that would have the bridge if it were loaded as the main document.
    expect(await page.run("typeof frames[0].kestrune")).toBe("undefined");
    // Looks for the entry points that the browser puts into documents. The bridge's script removes
    // its own before it decides on the document, so neither the window nor the frame may have one
    // left.
    const bindings = "Object.getOwnPropertyNames(frame).filter((name) => name.startsWith('bridge_'))";
    expect(await page.run(`[window, frames[0]].flatMap((frame) => ${bindings})`)).toEqual([]);
  });

  it("can be a window's own, for the one document that was chosen for it", async () => {
    requests.handle("test:press", (event, button) => event.reply("test:pressed", `${button} pressed`));
    // The script runs with `request`, `send` and `on` in scope. It replaces the step that
    // publishes `kestrune`, so `press` is all that the document gets.
    const bridgeScript = `
      window.press = (button) => new Promise((resolve) => {
        on("test:pressed", resolve);
        request("test:press", button);
      });`;
    const { page } = await open("data:text/html,<title>Question</title>", { bridgeScript });
    expect(await page.run("press('Yes')")).toBe("Yes pressed");
    // The page has a bridge, but not the application's.
    expect(await page.run("typeof kestrune")).toBe("undefined");
    const left = nextNotice(page, "load-finished");
    // The same window moves on to another document, which must not inherit what was meant for the
    // first.
    await page.run(`location.href = ${JSON.stringify(outsideAddress("/"))}`);
    await left;
    expect(await page.run("typeof press")).toBe("undefined");
  });
});

it("Pushed messages keep their order, whatever their size", async () => {
  const { page } = await open(addressOf("pages/index.html"));
  // `push` returns the new length, so the promise resolves with the 250th message. The trailing 0
  // gives the script a plain value to answer with.
  await page.run(`var heard = new Promise((resolve) => {
    const sizes = [];
    kestrune.on("test:push", ({ text }) => sizes.push(text.length) === 250 && resolve(sizes));
  }); 0`);
  // Messages 50 and 150 have more than 1.5 million characters, the rest at most 249. If a small
  // message overtook a large one that was still on its way, the lengths would arrive in another
  // order. Adding the index makes each length unique.
  const sizes = Array.from({ length: 250 }, (_, index) => (index % 100 === 50 ? 1_500_000 + index : index));
  for (const size of sizes) page.send("test:push", { text: "x".repeat(size) });
  expect(await page.run("heard")).toEqual(sizes);
});

describe("Navigation", () => {
  it("of the page itself is announced and can be stopped", async () => {
    const { page } = await open(addressOf("pages/index.html"));
    const wishes: string[] = [];
    // The notice has to be cancelled within the listener.
    page.on("will-navigate", (notice) => {
      wishes.push(notice.url);
      notice.cancel();
    });
    for (const link of [0, 1]) {
      const wish = nextNotice(page, "will-navigate");
      await page.run(`document.links[${link}].click()`);
      await wish;
    }
    // The page runs under another form of address, yet listeners are told the application's own.
    // Links of other schemes are announced too.
    expect(wishes).toEqual([addressOf("pages/other.html"), "mailto:ada@example.org"]);
    expect(await page.run("document.title")).toBe("main");
  });

  it("by a redirect can be stopped before its target is asked", async () => {
    const { page } = await open(outsideAddress("/"));
    // "/elsewhere" answers with a redirect to "/end", so the cancelled notice concerns the second
    // address, not the first.
    page.on("will-redirect", (notice) => notice.cancel());
    await expect(page.load(outsideAddress("/elsewhere"))).rejects.toMatchObject({ code: -3 });
    // The stopped navigation leaves the page and its address as they were.
    expect(page.url()).toBe(outsideAddress("/"));
  });

  it("to a new window is refused and reported, with the page's own words", async () => {
    const { page } = await open(addressOf("pages/index.html"));
    const request = nextNotice(page, "open-request");
    // The page's script gets null, as the window isn't opened by the browser. `minWidth` is no
    // feature that browsers know; it must still be passed on word for word, and the relative
    // address must arrive complete.
    expect(await page.run(`open("other.html", "child", "width=800,minWidth=300")`)).toBeNull();
    expect(await request).toEqual({
      url: addressOf("pages/other.html"),
      frameName: "child",
      features: "width=800,minWidth=300",
    });
  });

  it("to a new window is not even reported when an imported document asks without the user", async () => {
    const { page } = await open(addressOf("pages/index.html"));
    const onRequest = vi.fn();
    page.on("open-request", onRequest);
    // The frame needs the address in the form that pages load, whereas the application uses the
    // other one.
    const letter = JSON.stringify(toPageAddress(addressOf("vault/letter.html")));
    // Listens before the frame is given its address, so that "shown" can't be missed. Only then
    // does the lack of a report mean something: the letter has made its attempts.
    const shown = await page.run(`new Promise((resolve) => {
      addEventListener("message", ({ data }) => resolve(data));
      document.querySelector("iframe").src = ${letter};
    })`);
    expect(shown).toBe("shown");
    expect(onRequest).not.toHaveBeenCalled();
  });

  // Covers a plain call, a popup with a size and one that is cut off from its opener, since
  // browsers treat these differently.
  it.each(["", "width=300", "width=300,noopener"])(
    "to a new window (%j) is undone before it asks for anything when a website opens one by itself",
    async (features) => {
      const { page } = await open(outsideAddress("/"));
      const undone = new Promise<void>((resolve) => {
        let openedId: string;
        // Remembers the target that this page has opened and waits for that one to vanish; targets
        // of other windows are ignored. Both listeners are in place before the page calls `open`.
        browser.session.on("Target.targetCreated", ({ targetInfo: { targetId, openerFrameId } }) => {
          if (openerFrameId === page.frameId) openedId = targetId;
        });
        browser.session.on("Target.targetDestroyed", ({ targetId }) => targetId === openedId && resolve());
      });
      await page.run(`void open("/further", "", "${features}")`);
      await undone;
      // The server notes each path it is asked for, so this proves that the window was gone before
      // its request went out.
      expect(asked).not.toContain("/further");
    },
  );

  it("fails with the browser's number, and the next one still works", async () => {
    const { page } = await open(addressOf("pages/index.html"));
    // The failure is told twice, by the rejected promise and by the notice; the test checks that
    // both carry the same code.
    const reported = nextNotice(page, "load-failed");
    await expect(page.load(addressOf("pages/missing.html"))).rejects.toMatchObject({ code: -6 });
    expect(await reported).toMatchObject({
      code: -6,
      isMainFrame: true,
      url: addressOf("pages/missing.html"),
    });
    // Names under `.invalid` are reserved and don't resolve, so this fails without depending on a
    // real host.
    await expect(page.load("http://nowhere.invalid/")).rejects.toMatchObject({ code: -105 });
    // A failed load must not leave anything behind that would break the next one.
    await page.load(addressOf("pages/other.html"));
    expect(await page.run("document.title")).toBe("other");
  });
});

it("Keys, menus and drops that mean something to the browser only reach the page", async () => {
  const { page } = await open(addressOf("pages/index.html"));
  // `dispatchEvent` returns false when a listener has cancelled the event, which is how the script
  // tells the two outcomes apart. The second key is a Cyrillic letter on the T key: shortcuts have
  // to be recognized by the key's position, too. Ctrl+C means something to the page and must be
  // left alone.
  const reached = await page.run(`
    var heard = 0;
    const events = [
      new KeyboardEvent("keydown", { key: "F12", cancelable: true, bubbles: true }),
      new KeyboardEvent("keydown", { key: "е", code: "KeyT", ctrlKey: true, cancelable: true, bubbles: true }),
      new KeyboardEvent("keydown", { key: "c", ctrlKey: true, cancelable: true, bubbles: true }),
      new MouseEvent("contextmenu", { cancelable: true, bubbles: true }),
      new DragEvent("drop", { cancelable: true, bubbles: true }),
    ];
    for (const type of new Set(events.map((event) => event.type))) document.body.addEventListener(type, () => heard++);
    events.map((event) => document.body.dispatchEvent(event) ? "left alone" : "cancelled")`);
  expect(reached).toEqual(["cancelled", "cancelled", "left alone", "cancelled", "cancelled"]);
  // Three keys, one menu and one drop: cancelling an event must not keep it from the page's own
  // listeners.
  expect(await page.run("heard")).toBe(5);
});

it("The key that quits a Mac's application is told, and doesn't end the browser", async () => {
  const window = await windows.create({ width: 600, height: 400, page: APPLICATION });
  const session = await attach(window);
  // Has to come before the page is loaded, so that the document's scripts find a Mac from the
  // start.
  await session.send("Emulation.setUserAgentOverride", { userAgent: "Mozilla/5.0", platform: "MacIntel" });
  await window.page.load(addressOf("pages/index.html"));
  const told = Promise.withResolvers<unknown>();
  // `on` returns the function that ends the subscription, and it is handed on to be called after
  // the test.
  onTestFinished(windows.on("quit-wish", told.resolve));
  await window.page.run(`var isPrevented = new Promise((tell) => {
    addEventListener("keydown", (event) => tell(event.defaultPrevented));
  }); 0`);
  const COMMAND = 4;
  const Q = 81;
  const key = { key: "q", code: "KeyQ", windowsVirtualKeyCode: Q, modifiers: COMMAND };
  // Brings the page to the front first, so that the key is delivered to it.
  await session.send("Page.bringToFront");
  await session.send("Input.dispatchKeyEvent", { type: "rawKeyDown", ...key });
  // The cancelled default is what keeps the browser from ending itself; the wish reaches the
  // application separately, with the window it came from.
  expect(await window.page.run("isPrevented")).toBe(true);
  expect(await told.promise).toEqual({ window });
});

// The second user agent is that of Edge, where the spelling check must be off as well. Writing
// suggestions must be off in both.
it.each([
  ["Chrome/130.0.0.0 Safari/537.36", true],
  ["Chrome/130.0.0.0 Safari/537.36 Edg/130.0.0.0", false],
])("No service checks or completes what is typed in %s", async (userAgent, isSpellingChecked) => {
  const window = await windows.create({ width: 600, height: 400, page: APPLICATION });
  // Set before the loads below, as it is the loaded document that must see the user agent.
  await (await attach(window)).send("Emulation.setUserAgentOverride", { userAgent });
  // The rule holds for the application's pages and for documents that are given as a data address.
  for (const address of [addressOf("pages/index.html"), "data:text/html,<!doctype html><title>question"]) {
    await window.page.load(address);
    // The fields are added after the load, so a setting made just once for the elements present at
    // the start wouldn't be enough.
    const fields = await window.page.run(`
      document.body.innerHTML = "<textarea></textarea><div contenteditable='plaintext-only'></div>";
      [...document.body.children].map(({ spellcheck, writingSuggestions }) => [spellcheck, writingSuggestions])`);
    const expected = [isSpellingChecked, "false"];
    expect(fields).toEqual([expected, expected]);
  }
});

it("Dropped files and folders have paths, and what a script has made has none", async () => {
  const { page } = await open(addressOf("pages/index.html"));
  // The forged file bears the path of a real one as its name and is put first. It must be left out
  // of the answer, which then holds the two dropped paths alone.
  await page.run(`var dropped = new Promise((resolve) => {
    addEventListener("dragover", (event) => event.preventDefault());
    addEventListener("drop", (event) => {
      event.preventDefault();
      const forged = new File(["text"], "${folder}/vault/letter.html");
      resolve(kestrune.pathsOf([forged, ...event.dataTransfer.files]));
    });
  }); 0`);
  const files = [join(folder, "vault/letter.html"), join(folder, "vault")];
  // A file and a folder are dropped together, because both must have a path.
  await drop(page.frameId, files);
  expect(await page.run("dropped")).toEqual(files);
});

it("What pages send when they are closed is waited for, of closed windows and of those that are still open", async () => {
  const taken: unknown[] = [];
  requests.handle("text:save", async (_event, text) => {
    // The delay makes the saving outlast the closing; without waiting for it, `taken` would still
    // be empty at the end.
    await sleep(100);
    taken.push(text);
  });
  onTestFinished(() => requests.removeHandler("text:save"));
  // A request that gets no answer must not hold up the waiting for the last words.
  requests.handle("answer:never", () => new Promise(() => {}));
  onTestFinished(() => requests.removeHandler("answer:never"));
  const [closed] = await Promise.all(
    ["closed", "open"].map(async (text) => {
      const window = await open(addressOf("pages/index.html"));
      // The request is sent while the page is being left, and nothing in the page can wait for its
      // answer.
      const save = `addEventListener("pagehide", () => void kestrune.request("text:save", "${text}"))`;
      await window.page.run(`void kestrune.request("answer:never"); ${save}`);
      return window;
    }),
  );
  // One window is closed before the call and the other is still open, so both ways are covered.
  closed!.close();
  await windows.takeLastWords();
  // Sorted, because the order in which the two arrive isn't fixed.
  expect(taken.sort()).toEqual(["closed", "open"]);
});

describe("A window", () => {
  it("asks before it closes for its user, and then tells of its end", async () => {
    const window = await open(addressOf("pages/index.html"));
    const heard: string[] = [];
    const asked = new Promise<void>((resolve) => {
      const stop = window.on("close", (notice) => {
        // Reading the bounds here checks that they are still right when the listener is called.
        heard.push(`close at ${window.getBounds().width}`);
        notice.cancel();
        // Cancels just the first attempt. On the second one nobody objects and nothing is added to
        // `heard`, so a single "close at 600" is expected.
        stop();
        resolve();
      });
    });
    await pressCloseButton(window);
    await asked;
    expect(window.isDestroyed()).toBe(false);
    const closed = new Promise<void>((resolve) => {
      window.on("closed", () => {
        heard.push("closed");
        resolve();
      });
    });
    await pressCloseButton(window);
    await closed;
    expect(heard).toEqual(["close at 600", "closed"]);
    expect(windows.all()).toEqual([]);
    // A destroyed page refuses to send instead of dropping the message quietly.
    expect(() => window.page.send("test:push")).toThrow("destroyed");
  });

  it("stays open as long as a modal window of its own does", async () => {
    const parent = await open(addressOf("pages/index.html"));
    const question = await windows.create({ modal: true, parent });
    const onClose = vi.fn();
    parent.on("close", onClose);
    await pressCloseButton(parent);
    // A round trip to the page gives a wrongly sent notice time to arrive before its absence is
    // checked.
    await parent.page.run("0");
    expect(onClose).not.toHaveBeenCalled();
    question.destroy();
    // With the question gone, the same button must work again, which shows that the earlier press
    // was held back by the modal window.
    await pressCloseButton(parent);
    await vi.waitFor(() => expect(onClose).toHaveBeenCalledOnce(), 10_000);
  });

  // Leaving a page raises the same browser question as closing its window. Here the page loads,
  // goes back and reloads, and none of that may be taken for the user's wish to close.
  it("lets its page reload and go back without a question", async () => {
    const window = await open(addressOf("pages/index.html"));
    const onClose = vi.fn();
    window.on("close", onClose);
    await window.page.load(addressOf("pages/other.html"));
    const back = nextNotice(window.page, "load-finished");
    await window.page.run("history.back()");
    await back;
    await window.page.reload();
    expect(await window.page.run("document.title")).toBe("main");
    expect(onClose).not.toHaveBeenCalled();
  });

  it("opens its page again when that has crashed", async () => {
    const { page } = await open(addressOf("pages/index.html"));
    // Work that the page will not finish. The crash has to reject it, or its caller would wait
    // forever.
    const unanswered = page.run("new Promise(() => {})");
    // This address makes the page's process crash, so the load itself can't succeed and its
    // failure is ignored.
    page.load("chrome://crash").catch(() => {});
    await expect(unanswered).rejects.toThrow("crashed");
    expect(page.isCrashed()).toBe(true);
    // No one asks for this load: the page recovers by itself. Afterwards it must be back at its
    // former address, with its bridge.
    await nextNotice(page, "load-finished");
    expect(page.isCrashed()).toBe(false);
    expect(page.url()).toBe(addressOf("pages/index.html"));
    expect(await page.run("typeof kestrune")).toBe("object");
  });

  it("is shown once its page has painted", async () => {
    const window = await windows.create({ page: APPLICATION });
    const painted = new Promise<boolean>((resolve) =>
      window.on("first-paint", () => resolve(window.isVisible())),
    );
    await window.page.load(addressOf("pages/index.html"));
    expect(await painted).toBe(false);
    expect(window.isVisible()).toBe(true);
    expect(windows.focused()).toBe(window);
  });
});
