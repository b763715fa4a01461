// Brings a fresh checkout to where `npm start` and `npm test` can run, and does only what is missing.
// It runs on any Node from 18 on and before a single package is there, so it imports none.
import { spawnSync } from "node:child_process";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import buildOutdated, { fingerprint, readIfThere, root } from "./build.mjs";

const forTests = process.argv.includes("--tests");

installPackages();
await buildOutdated().catch((error) => fail(error.message));
ensureDebianPrograms();

function installPackages() {
  const stamp = join(root, "node_modules/.kestrune-installed");
  const wanted = fingerprint(root, [join(root, "package-lock.json")]);
  if (readIfThere(stamp) === wanted) return;
  console.log("Installing packages…");
  const npm = process.env.npm_execpath;
  if (!npm) fail("Run this through npm: npm start or npm test.");
  const install = [npm, "ci", "--ignore-scripts", "--no-audit", "--no-fund"];
  if (isOldNode()) {
    // npm leaves out native packages whose engines exclude the Node that it runs on.
    const { dependencies } = JSON.parse(readFileSync(join(root, "package.json"), "utf8"));
    const pinned = `--package=node@${dependencies.node}`;
    run(process.execPath, [npm, "exec", "--yes", pinned, "--", "node", ...install]);
  } else {
    run(process.execPath, install);
  }
  // The Node that runs this may have been the project's own, which the installation has replaced.
  run("node", [npm, "rebuild", "node"]);
  writeFileSync(stamp, wanted);
}

function isOldNode() {
  const [major, minor] = process.versions.node.split(".").map(Number);
  return major < 22 || (major === 22 && minor < 12);
}

function ensureDebianPrograms() {
  const missing = [];
  if (!findBrowser()) missing.push("chromium");
  // The end-to-end tests also drive the application on a display with a window manager, a mouse and a keyring.
  if (forTests && !onPath("Xvfb")) missing.push("xvfb");
  if (forTests && !onPath("openbox")) missing.push("openbox");
  if (forTests && !onPath("xdotool")) missing.push("xdotool");
  if (forTests && !onPath("gnome-keyring-daemon")) missing.push("gnome-keyring");
  if (missing.length === 0) return;
  if (process.getuid?.() === 0 && onPath("apt-get")) {
    console.log(`Installing ${missing.join(", ")}…`);
    const env = { ...process.env, DEBIAN_FRONTEND: "noninteractive" };
    run("apt-get", ["update", "-qq"], env);
    run("apt-get", ["install", "-y", "-qq", "--no-install-recommends", ...missing], env);
    return;
  }
  if (missing.includes("chromium")) {
    fail(
      "Kestrune shows its window with a Chromium-based browser, and none was found. " +
        "Install Chromium, or name one in KESTRUNE_BROWSER.",
    );
  }
  console.warn(`Without ${missing.join(" and ")} the tests drive the application headless only.`);
}

// The application looks in more places (src/shell); this only decides whether to install one here.
function findBrowser() {
  if (process.env.KESTRUNE_BROWSER) return existsSync(process.env.KESTRUNE_BROWSER);
  if (process.platform !== "linux") return true;
  return ["chromium", "chromium-browser", "google-chrome", "google-chrome-stable"].some(onPath);
}

function onPath(program) {
  const folders = (process.env.PATH ?? "").split(":");
  return folders.some((folder) => folder !== "" && existsSync(join(folder, program)));
}

function run(program, args, env = process.env) {
  const { status } = spawnSync(program, args, { cwd: root, stdio: "inherit", env });
  if (status !== 0) fail(`"${program} ${args.join(" ")}" failed; see above.`);
}

function fail(message) {
  console.error(message);
  process.exit(1);
}
