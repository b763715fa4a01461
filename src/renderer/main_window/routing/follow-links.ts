import {
  type NavigationError,
  NavigationRendererChannel,
  type ResourceNavigation,
  type UrlNavigation,
} from "../../../../shared/channels/navigation.ts";
import { bridge } from "../bridge/bridge.ts";
import { notify } from "../notifications/notify.ts";
import { openResource } from "./open-resource.ts";
import { goTo } from "./route.ts";

/** Goes where links from outside lead, such as those that other programs open. */
export function followLinks(): void {
  const { URL_NAVIGATION, RESOURCE_NAVIGATION, NAVIGATION_ERROR } = NavigationRendererChannel;
  bridge.on<UrlNavigation>(URL_NAVIGATION, ({ route, params }) => goTo(route || "/", params));
  bridge.on<ResourceNavigation>(RESOURCE_NAVIGATION, ({ uri }) => void openResource(uri));
  bridge.on<NavigationError>(NAVIGATION_ERROR, (error) => {
    notify("error", "message" in error ? error.message : "This page does not exist.");
  });
}
