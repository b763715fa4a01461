import { useRoute } from "../routing/route.ts";
import { ImportList } from "./import-list.tsx";
import { NewImport } from "./new-import.tsx";
import { OneImport } from "./one-import.tsx";

/** What comes into the vault: what runs, what has ended, and the way to import more. */
export default function ImportsScreen() {
  const [, part] = useRoute().parts;
  if (part === undefined) return <ImportList />;
  return part === "new" ? <NewImport /> : <OneImport key={part} importId={part} />;
}
