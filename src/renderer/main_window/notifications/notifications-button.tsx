/** Opens what the main part reported. */
export const NotificationsButton = () => null;
