/** Of a photo's thumbnail. What was asked for last is made first: the priority is a time. */
export function thumbnailUrl(photoId: string, priority = Date.now(), longEdge = 480): string {
  return `pellux-thumb://thumb/${photoId}/t.jpg?pri=${priority}&edge=${longEdge === 640 ? 640 : 480}`;
}
