/** What Node's requests take beside a browser's: tests that run the service beside a page are checked with both. */
interface RequestInit {
  duplex?: "half";
}
