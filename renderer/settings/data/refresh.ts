/** Reloads the data that the window keeps, after an import, a restore or a reset has changed a lot of it. */
import { CACHED_KINDS, listCache } from "../../api/list-cache.ts";
import { useAppStore } from "../../stores/app.ts";
import { useContactPhotoStore } from "../../stores/contact-photos.ts";
import { useNavLayoutStore } from "../../stores/nav-layout.ts";
import { useTimerStore } from "../../stores/timer.ts";

export function refreshAccount(): void {
  CACHED_KINDS.forEach(listCache.invalidate);
  useContactPhotoStore.setState(useContactPhotoStore.getInitialState(), true);
  void useNavLayoutStore.getState().load();
  void useTimerStore.getState().refresh();
  void useAppStore.getState().refreshBadges();
  void useAppStore.getState().refreshSavedViews();
}
