/** The entries of the sidebar, which of them a path belongs to, and the top bar's titles. */
import {
  Building2,
  Calendar,
  CalendarCheck,
  Clock,
  ConciergeBell,
  FileText,
  Handshake,
  House,
  Mail,
  Megaphone,
  MessageCircle,
  Phone,
  Receipt,
  UsersRound,
  Workflow,
} from "lucide-react";
import type { NavKey } from "../../stores/nav-order.ts";
import type { IconType, TileColour } from "../../ui/icon.tsx";

export interface NavItem {
  to: string;
  label: string;
  icon: IconType;
  tile: TileColour;
  /** Paths below the route don't belong to it. */
  end?: boolean;
  /** Further paths that belong to it, with all below them. */
  match?: string[];
}

export const NAV_ITEMS: Record<NavKey, NavItem> = {
  home: { to: "/dashboard", label: "Home", icon: House, tile: "grey", end: true },
  contacts: { to: "/contacts", label: "Contacts", icon: UsersRound, tile: "blue" },
  companies: { to: "/companies", label: "Companies", icon: Building2, tile: "blue" },
  deals: { to: "/deals", label: "Deals", icon: Handshake, tile: "purple" },
  calendar: { to: "/tasks", label: "Calendar", icon: Calendar, tile: "amber" },
  bookings: { to: "/bookings", label: "Bookings", icon: CalendarCheck, tile: "amber" },
  texts: { to: "/sms", label: "Texts", icon: MessageCircle, tile: "green" },
  email: { to: "/inbox", label: "Email", icon: Mail, tile: "green" },
  phone: { to: "/phone", label: "Phone", icon: Phone, tile: "green" },
  campaigns: { to: "/campaigns", label: "Campaigns", icon: Megaphone, tile: "purple" },
  workflows: { to: "/workflows", label: "Workflows", icon: Workflow, tile: "purple" },
  billing: {
    to: "/billing",
    label: "Billing",
    icon: Receipt,
    tile: "brick",
    match: ["/quotes", "/invoices"],
  },
  documents: { to: "/documents", label: "Documents", icon: FileText, tile: "brick" },
  time: { to: "/time", label: "Time", icon: Clock, tile: "brick" },
};

/** Stands behind the user's own order and never moves. */
export const FRONTDESK_NAV_ITEM: NavItem = {
  to: "/frontdesk",
  label: "Frontdesk",
  icon: ConciergeBell,
  tile: "brick",
};

export function isNavItemActive({ to, end, match = [] }: NavItem, path: string): boolean {
  const below = (route: string) => path === route || path.startsWith(`${route}/`);
  return (end ? path === to : below(to)) || match.some(below);
}

const ROUTE_TITLES = new Map(
  Object.entries({
    dashboard: "Home",
    contacts: "Contacts",
    companies: "Companies",
    deals: "Deals",
    tasks: "Calendar",
    bookings: "Bookings",
    sms: "Texts",
    inbox: "Email",
    time: "Time",
    documents: "Documents",
    invoices: "Invoices",
    quotes: "Quotes",
    billing: "Billing",
    settings: "Settings",
  }),
);

export const routeTitle = (path: string): string =>
  ROUTE_TITLES.get(path.split("/")[1] ?? "") ?? "Halvery";
