// Fails when nothing in the application uses a file, an export or a package. Tests don't count.
import { spawnSync } from "node:child_process";

const { status } = spawnSync("knip", ["--production", "--cache", "--no-progress"], { stdio: "inherit" });
if (status === 1) {
  console.error(`
Nothing in the application uses what is listed here; tests don't count.
- If it should be in use, call it where the application begins to need it.
- If it is left over, delete it with its tests. Packages go with "npm uninstall".
- If it has to stay without a caller, enter it in knip.config.ts and say what for.`);
}
process.exit(status ?? 1);
