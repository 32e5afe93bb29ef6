import { Ellipsis, MapPin, Phone, Video } from "lucide-react";
import type { MeetingLocation } from "../../../domain/api/calendar.ts";
import type { IconType } from "../../ui/icon.tsx";

export const LOCATION_ICONS: Record<MeetingLocation, IconType> = {
  video: Video,
  "google-meet": Video,
  zoom: Video,
  teams: Video,
  phone: Phone,
  "in-person": MapPin,
  custom: Ellipsis,
};
