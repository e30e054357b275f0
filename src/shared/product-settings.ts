/** A server whose certificates are known beforehand. */
export interface PinnedAddress {
  /** https, with "/" at the end. */
  address: string;
  /** RFC 7469, of the server's own certificate and of one that issued it. */
  pins: readonly string[];
}

interface ProductSettings {
  websiteUrl: string;
  /** The folder of the files from which installed applications update themselves. */
  updateFeedUrl: string;
  /** Null: the application runs the album service that it carries. */
  productionApi: PinnedAddress | null;
  /** The second and later ones are tried when the first can't be reached. Empty as above. */
  developmentApi: readonly PinnedAddress[];
  /** Of the cloud drive: where its users grant access, and its web disk. */
  panHosts: readonly string[];
  /** Pictures of codes to scan, as https or data addresses. Null: the dialogs show their texts alone. */
  supportQrUrl: string | null;
  communityQrUrl: string | null;
  /** What an album opens with until its owner chooses something else. */
  officialAlbumMedia: { openScreenImage: string; prefaceImage: string; shareCoverImage: string };
}

/** What the maker fills in for a release. */
export const PRODUCT_SETTINGS: ProductSettings = {
  websiteUrl: 'https://orvane.example',
  updateFeedUrl: 'https://download.orvane.example/updates/desktop/',
  productionApi: null,
  developmentApi: [],
  panHosts: ['openapi.baidu.com', 'pan.baidu.com'],
  supportQrUrl: null,
  communityQrUrl: null,
  officialAlbumMedia: {
    openScreenImage: 'pellux-album://media/official/open-screen.jpg',
    prefaceImage: 'pellux-album://media/official/preface.jpg',
    shareCoverImage: 'pellux-album://media/official/share-cover.jpg',
  },
};
