import { useRoute } from "../routing/route.ts";
import { AllSources } from "./all-sources.tsx";
import { SourceDetails } from "./source-details.tsx";

export default function SourcesScreen() {
  const [, id] = useRoute().parts;
  return id === undefined ? <AllSources /> : <SourceDetails key={id} id={id} />;
}
