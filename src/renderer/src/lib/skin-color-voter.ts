export * from '#shared/skin-color-voter';
