import { Screen } from "../primitives/screen.tsx";

export default function BrowseScreen() {
  return <Screen title="Browse">{null}</Screen>;
}
