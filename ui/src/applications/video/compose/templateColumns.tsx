/*
 * Lists the catalogue's templates in two columns, scene templates in one and same-style templates
 * in the other, both acting on the same creation. A scene template is applied straight from its
 * list entry, whereas the hero and the same-style templates are fetched first by loadTemplate. A
 * same-style tile only opens the preview; the load starts from the button there. The tag filter
 * and the previewed template are local to their column and are lost when it unmounts.
 */
import { useState } from 'react';
import type { VideoGenerationTemplate } from '../../../api/creation';
import { Box, MenuItem, Select } from '../../../kit';
import { columnGrid, row, TemplateCard, TitleRow } from '../../../shared/media/creation';
import { SameStyleTile, VideoHeroTemplateCard } from './templateCards';
import type { VideoCreation } from './useVideoCreation';
import { VideoTemplatePreviewDialog } from './VideoTemplatePreviewDialog';
import { isSameStyle } from './videoCreation';

/**
 * Free creation is a card without a template, selected while templateId is empty and counted in
 * the hint: three scenes show 4 个. Choosing it clears only templateId, whereas applyTemplate also
 * empties the reference images, the slot images and the keywords.
 */
export function SceneTemplateColumn({ creation: { catalogue, values, change, applyTemplate } }: { creation: VideoCreation }) {
  const scenes = catalogue.templates.filter(template => !isSameStyle(template));
  return (
    <>
      <TitleRow title="场景模板" hint={`${scenes.length + 1} 个`} />
      <TemplateCard
        selected={!values.templateId}
        title="自由创作"
        description="从一句灵感开始，自由定义视频"
        onClick={() => change({ templateId: '' })}
      />
      {scenes.map(template => (
        <TemplateCard
          key={template.id}
          selected={template.id === values.templateId}
          title={template.name}
          description={template.description || '使用预设规则，快速生成视频'}
          imageUrl={template.iconUrl || template.coverImageUrl}
          onClick={() => applyTemplate(template)}
        />
      ))}
    </>
  );
}

export function SameStyleColumn({ creation }: { creation: VideoCreation }) {
  const { catalogue, values, sameStyleTags, loadingTemplateId, loadTemplate } = creation;
  const { templates, scenario } = catalogue;
  const [chosenTag, setChosenTag] = useState('');
  const [previewed, setPreviewed] = useState<VideoGenerationTemplate>();
  // A chosen tag that isn't among the loaded tags counts as no filter, so the select has a
  // matching item for its value and the grid isn't emptied by a tag that nobody can see.
  const tag = sameStyleTags.some(({ key }) => key === chosenTag) ? chosenTag : '';
  // Searched among all templates, not just the same-style ones. An id without a match leaves the
  // hero card out.
  const hero = templates.find(({ id }) => id === scenario.videoHeroTemplateId);
  // A template without tags is shown only while no tag is chosen.
  const tiles = templates.filter(template => isSameStyle(template) && (!tag || template.tags?.includes(tag)));
  return (
    <>
      {hero && (
        <VideoHeroTemplateCard
          title={scenario.videoHeroTitle || '精选视频模板'}
          subtitle={scenario.videoHeroSubtitle || hero.description || '使用该模板快速创作'}
          imageUrl={scenario.videoHeroImageUrl || hero.coverImageUrl || hero.iconUrl}
          loading={loadingTemplateId === hero.id}
          onClick={() => loadTemplate(hero.id, '加载标准模板失败')}
        />
      )}
      <Box sx={{ ...row, justifyContent: 'space-between', my: 0.5 }}>
        <TitleRow title="创作灵感" />
        <Select
          displayEmpty
          size="small"
          value={tag}
          onChange={event => setChosenTag(event.target.value)}
          inputProps={{ 'aria-label': '筛选创作灵感类型' }}
          sx={{ width: 132 }}
        >
          {[{ key: '', name: '全部类型' }, ...sameStyleTags].map(({ key, name }) => (
            <MenuItem key={key} value={key}>
              {name}
            </MenuItem>
          ))}
        </Select>
      </Box>
      <Box sx={columnGrid(2)}>
        {tiles.map(template => (
          <SameStyleTile
            key={template.id}
            title={template.name}
            imageUrl={template.coverImageUrl || template.iconUrl}
            selected={template.id === values.templateId}
            loading={template.id === loadingTemplateId}
            onClick={() => setPreviewed(template)}
          />
        ))}
      </Box>
      {previewed && (
        <VideoTemplatePreviewDialog
          template={previewed}
          onClose={() => setPreviewed(undefined)}
          onUse={() => {
            // Closing first uncovers the grid, where the tile shows the spinner during the load.
            // The click handler doesn't wait for the load, which reports its own failure.
            setPreviewed(undefined);
            void loadTemplate(previewed.id, '加载同款模板失败');
          }}
        />
      )}
    </>
  );
}
