// Log lines go round the console, to standard output. Brought back, they are shown for failing tests only.
process.stdout.write = (line: string | Uint8Array) => {
  console.log(String(line).trimEnd());
  return true;
};
