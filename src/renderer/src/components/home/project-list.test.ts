import { expect, test } from 'vitest';
import type { ProjectRecord } from '#shared/library-types';
import { coverBadge, selectProjects, type HomeView, type ProjectFilter } from './project-list';

const project = (name: string, more: Partial<ProjectRecord> = {}): ProjectRecord => ({
  id: name,
  name,
  path: `/${name}`,
  photoCount: 0,
  createdAt: 0,
  updatedAt: 0,
  ...more,
});
const ended = { activityEndTime: '2020-01-01T00:00:00+08:00' };
const albums = [
  project('满', { kind: 'cloud', pendingCount: 3, ...ended }),
  project('他人', { kind: 'cloud', cloudIsOwner: false, enableManualRetouch: false, enableAiRetouch: true }),
  project('无期', { kind: 'cloud', enableManualRetouch: false, activityEndTime: '未定' }),
];

function names(projects: ProjectRecord[], view: HomeView, filter: Partial<ProjectFilter>) {
  const all: ProjectFilter = {
    searchQuery: '',
    activeFilter: 'recent',
    cloudStatusChip: 'all',
    cloudRetouchChip: 'all',
    sortKey: 'createdAt',
    sortAscending: true,
  };
  return selectProjects(projects, view, { ...all, ...filter }).map(({ name }) => name);
}

test('the list sorts in both directions and finds names; the trash keeps its order', () => {
  const local = [
    project('项目10', { updatedAt: 3 }),
    project('项目2', { updatedAt: 9 }),
    project('2026 Wedding', { updatedAt: 5 }),
  ];
  expect(names(local, 'home', { sortKey: 'name' })).toEqual(['2026 Wedding', '项目2', '项目10']);
  expect(names(local, 'home', { sortKey: 'updatedAt', sortAscending: false })).toEqual([
    '项目2',
    '2026 Wedding',
    '项目10',
  ]);
  expect(names(local, 'home', { searchQuery: ' wed ' })).toEqual(['2026 Wedding']);
  expect(names(local, 'trash', { searchQuery: '  ' })).toEqual(['项目10', '项目2', '2026 Wedding']);
});

test('albums are filtered by activeFilter, status and cloudRetouchChip mode in their own view', () => {
  const all = [project('本地'), ...albums];
  expect(names(all, 'home', { activeFilter: 'created', cloudRetouchChip: 'ai' })).toEqual([
    '本地',
    '满',
    '无期',
  ]);
  expect(names(all, 'local', { activeFilter: 'shared' })).toHaveLength(4);
  expect(names(albums, 'cloud', { activeFilter: 'shared' })).toEqual(['他人']);
  expect(names(albums, 'cloud', { cloudStatusChip: 'backlog' })).toEqual(['满']);
  expect(names(albums, 'cloud', { cloudStatusChip: 'ended' })).toEqual(['满']);
  expect(names(albums, 'cloud', { cloudStatusChip: 'active' })).toEqual(['他人', '无期']);
  expect(names(albums, 'cloud', { cloudRetouchChip: 'none' })).toEqual(['无期']);
});

test.each([
  [{ photoCount: 12, editedCount: 5 }, '已修5张，共12张'],
  [{ photoCount: 12 }, '共12张'],
  [{ kind: 'cloud', pendingCount: 3, photoCount: 10, ...ended }, '云端待下载 3 · 本地 10'],
  [{ kind: 'cloud', pendingCount: 3, photoCount: 10, photos: [] }, '云端待下载 3 · 本地 0'],
  [{ kind: 'cloud', photoCount: 10, ...ended }, '已结束 · 10张'],
  [{ kind: 'cloud', photoCount: 10 }, '人工修图 · 10张'],
  [{ kind: 'cloud', enableManualRetouch: false, enableAiRetouch: true }, 'AI修图'],
] as [Partial<ProjectRecord>, string][])('the badge of %j', (more, badge) => {
  expect(coverBadge(project('x', more))).toBe(badge);
});
