import { Screen } from "../primitives/screen.tsx";

export default function SearchScreen() {
  return <Screen title="Search">{null}</Screen>;
}
