// What loggers and threads write goes round the console. Brought back to it, it is shown for failing tests only.
const { log, warn, error } = console;
process.stdout.write = passOnTo(log);
process.stderr.write = passOnTo(error);
// Node's own listener prints them past all of these.
process.removeAllListeners("warning").on("warning", (warning) => warn(warning));

function passOnTo(show: (text: string) => void): typeof process.stdout.write {
  return (text: string | Uint8Array) => {
    show(String(text).trimEnd());
    return true;
  };
}
